const FACTOR = Number(process.env.INKLOOM_PATIENCE) || 1;

/** How long to wait for a page before another one is shown. Tests of the first one have more time. */
export const waitingTime = (ms: number): number => ms * FACTOR;
