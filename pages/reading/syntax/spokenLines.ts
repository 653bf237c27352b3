import { definition } from 'micromark-core-commonmark';
import type { Construct, Extension } from 'micromark-util-types';

/** What begins like an address and holds no sentence, or ends like the name of a file. */
export const ADDRESS =
  /^(?:$|#[^#]*$|\.{1,2}\/|www\.|mailto:|[a-z][a-z\d+.-]*:\/\/)[^，。！？；：…“”]*$|[^.]\.[a-z]\w*(?:#.*|:\d[\d:-]*)?$/i;

const linkAddress: Construct = {
  name: 'linkAddress',
  tokenize(effects, ok, nok) {
    return definition.tokenize.call(
      this,
      effects,
      (code) => {
        const target = this.events.findLast(([, { type }]) => type === 'definitionDestination');
        const address = target ? this.sliceSerialize(target[1]).replace(/^<|>$/g, '') : '';
        if (ADDRESS.test(address)) return ok(code);
        // Its name is no link elsewhere either.
        this.parser.defined.pop();
        return nok(code);
      },
      nok,
    );
  },
};

const BRACKET = 91;

/**
 * "[林夏]: 在吗？" is a line of a chat. Markdown would take it for an address that links refer to, and show
 * nothing of it.
 */
export const spokenLines: Extension = {
  disable: { null: ['definition'] },
  contentInitial: { [BRACKET]: linkAddress },
};
