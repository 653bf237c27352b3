import { type ComponentType, lazy, useState } from 'react';

/** By then React has told of a failure. */
const AGAIN_AFTER = 1000;

/**
 * A component whose code comes when it is first drawn, or ahead of that with `load`. Then it stands at
 * once: a lazy one shows its fallback first even so, and React keeps that up for a third of a second.
 */
export function laterPart<Props extends object>(fetchPart: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined;
  const load = async () => {
    try {
      loaded = await fetchPart();
      return { default: loaded };
    } catch (error) {
      // A lazy component never tries again: the next opening gets another one.
      setTimeout(() => {
        Awaited = newAwaited();
      }, AGAIN_AFTER);
      throw error;
    }
  };
  const newAwaited = () => lazy(load) as unknown as ComponentType<Props>;
  let Awaited = newAwaited();

  // biome-ignore lint/correctness/noComponentHookFactories: a part is made once, where its module begins.
  function LaterPart(props: Props) {
    // The same for as long as it stands: another one in its place would begin anew.
    const [Part] = useState(() => loaded ?? Awaited);
    return <Part {...props} />;
  }
  return Object.assign(LaterPart, { load });
}
