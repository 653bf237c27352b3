import type { Extension } from 'micromark-util-types';

interface Reader {
  data(): { micromarkExtensions?: unknown[] };
}

/** A plugin that reads Markdown by more rules than its own. */
export const readBy = (...rules: readonly Extension[]) =>
  function (this: Reader): void {
    const data = this.data();
    data.micromarkExtensions = [...(data.micromarkExtensions ?? []), ...rules];
  };
