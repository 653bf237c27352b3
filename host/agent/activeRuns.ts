/** The runs that are at work now, by run id. */
export const activeRuns = new Map<string, object>();
