declare const HOST_BUILD: string | undefined;

/** Tells apart what was built from other sources; empty where the sources themselves run. */
export const hostBuild = typeof HOST_BUILD === 'undefined' ? '' : HOST_BUILD;
