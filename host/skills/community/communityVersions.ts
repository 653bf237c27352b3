import { compareVersionText } from '../../versionText';

const isNumber = (field: string) => /^\d+$/.test(field);

function compareFields(left: string | undefined, right: string | undefined): number {
  if (left === right) return 0;
  if (left === undefined) return -1;
  if (right === undefined) return 1;
  if (isNumber(left) && isNumber(right)) return Number(left) - Number(right);
  if (isNumber(left) !== isNumber(right)) return isNumber(left) ? -1 : 1;
  return left < right ? -1 : 1;
}

const previewOf = (version: string) => /-(.*)$/s.exec(version)?.[1];

/** Negative when the left version is older; "1.0.0-beta" comes before "1.0.0". */
export function compareCommunityVersions(left: string, right: string): number {
  const order = compareVersionText(left, right);
  if (order !== 0 || !left) return order;
  const a = previewOf(left);
  const b = previewOf(right);
  if (a === undefined || b === undefined) {
    return Number(a === undefined) - Number(b === undefined);
  }
  const [mine, theirs] = [a.split('.'), b.split('.')];
  for (let place = 0; place < Math.max(mine.length, theirs.length); place++) {
    const fieldOrder = compareFields(mine[place], theirs[place]);
    if (fieldOrder !== 0) return fieldOrder;
  }
  return 0;
}
