/** Electron's own, which its typings leave out. */
type Runtime = Pick<NodeJS.Process, 'execPath' | 'platform'> & { readonly helperExecPath?: string };

/**
 * The program that runs scripts in its script mode. On macOS each start of the workbench's own program
 * shows an icon in the dock; its helper shows none.
 */
export const scriptProgram = ({ platform, execPath, helperExecPath }: Runtime = process): string =>
  platform === 'darwin' && helperExecPath ? helperExecPath : execPath;
