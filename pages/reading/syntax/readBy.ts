import type { Extension } from 'micromark-util-types';

/** A plugin that reads Markdown by more rules than its own. */
export const readBy = (...rules: readonly Extension[]) =>
  function (this: { data(): { micromarkExtensions?: unknown[] } }): void {
    const data = this.data();
    data.micromarkExtensions = [...(data.micromarkExtensions ?? []), ...rules];
  };
