/** What programs of Windows need to start at all. */
function windowsVariables(home: string): Record<string, string> {
  if (process.platform !== 'win32') return {};
  const { SystemRoot = 'C:\\Windows', TEMP = home, TMP = home } = process.env;
  return { SystemRoot, TEMP, TMP };
}

/** All that a command of the agent's sees of this process: a home of its own, and where programs lie. */
export const commandEnvironment = (
  home: string,
  path = process.env.PATH || '/usr/bin:/bin',
): Record<string, string> => ({
  PATH: path,
  HOME: home,
  USERPROFILE: home,
  ...windowsVariables(home),
});
