import { readFileSync } from 'node:fs';

const TYPE = /^ {2}(?:class|interface) (\w+)(?: extends (\w+))?.*\{$/;
const EVENT = /^ {4}on\(event: '([^']+)'/;
const MEMBER = /^ {4}(?:static |readonly )*(\w+)\??[(:<]/;
const PLATFORMS = /@platform (\S+)/;

interface Type {
  readonly parent?: string;
  /** The systems on which each member is there; none where it is on all of them. */
  readonly members: Map<string, string | undefined>;
  readonly events: Set<string>;
}

/** What there is in Electron, as its own type definitions tell, which are made from its documentation. */
export function readTypings(file: string) {
  const types = new Map<string, Type>();
  let type: Type | undefined;
  let comment = '';
  for (const line of readFileSync(file, 'utf8').split('\n')) {
    const [, name, parent] = TYPE.exec(line) ?? [];
    if (name) {
      type = { parent, members: new Map(), events: new Set() };
      types.set(name, type);
    }
    const [, event] = EVENT.exec(line) ?? [];
    if (event) type?.events.add(event);
    const [, member] = MEMBER.exec(line) ?? [];
    // Some are there on every system, and do nothing on most.
    const platforms = /does nothing on/.test(comment) ? undefined : PLATFORMS.exec(comment)?.[1];
    if (member) type?.members.set(member, platforms);
    comment = line.startsWith('     *') ? comment + line : '';
  }

  /** A type, then those that it extends. */
  function* family(name: string | undefined): Generator<Type> {
    const found = types.get(name ?? '');
    if (!found) return;
    yield found;
    yield* family(found.parent);
  }
  const holderOf = (name: string, member: string) =>
    [...family(name)].find(({ members }) => members.has(member));
  return {
    hasMember: (name: string, member: string): boolean => holderOf(name, member) !== undefined,
    hasEvent: (name: string, event: string): boolean =>
      [...family(name)].some(({ events }) => events.has(event)),
    isOn: (platform: string, name: string, member: string): boolean =>
      (holderOf(name, member)?.members.get(member) ?? platform).split(',').includes(platform),
  };
}
