/** Passes on what comes, and the sign whenever nothing has come for so long. */
export async function* withSignsOfLife<Item>(
  items: AsyncGenerator<Item, void>,
  sign: Item,
  longestSilence: number,
): AsyncGenerator<Item, void> {
  let next = items.next();
  try {
    for (;;) {
      let timer: NodeJS.Timeout | undefined;
      const silence = new Promise<undefined>((end) => {
        timer = setTimeout(() => end(undefined), longestSilence);
      });
      const arrived = await Promise.race([next, silence]).finally(() => clearTimeout(timer));
      if (arrived?.done) return;
      yield arrived ? arrived.value : sign;
      if (arrived) next = items.next();
    }
  } finally {
    // Whoever reads no further does not wait for what is still to come either.
    next.catch(() => {});
    items.return().catch(() => {});
  }
}
