/** How a work stands to a folder that its author has chosen. */
export interface Kinship<Work> {
  readonly work: Work;
  /** Whether the folder bears the mark of the work's own, or the one that the work knew before. */
  readonly mark?: 'last' | 'former';
  readonly hasItsName: boolean;
  /** The work's own folder is the one that was chosen, is there as well, or is gone. */
  readonly own: 'chosen' | 'there' | 'gone';
}

/** To which work a folder belongs, or those to which it may belong: only their author can tell. */
export function findOwner<Work>(kin: readonly Kinship<Work>[]): {
  readonly owner?: Kinship<Work>;
  readonly perhaps: readonly Kinship<Work>[];
} {
  const marked = kin.filter(({ mark }) => mark);
  const owner =
    marked.find(({ own }) => own === 'chosen') ??
    marked.find(({ mark, own }) => mark === 'last' && own === 'gone');
  if (owner) return { owner, perhaps: [] };
  const namesakes = kin.filter(({ hasItsName, own }) => hasItsName && own === 'gone');
  return { perhaps: marked.length > 0 ? marked : namesakes };
}
