import { isRecord, type JsonRecord, rawTextOf } from '../jsonValues';

/** Far more than a model writes at once. */
const MOST_PASSED_OVER = 400_000;

/** Follows arguments that come in pieces, and tells whether they have come to their end. */
function createArguments() {
  let depth = 0;
  let isWhole = false;
  let isText = false;
  let isEscaped = false;
  return {
    add: (piece: string): void => {
      for (const sign of piece) {
        if (isEscaped) isEscaped = false;
        else if (sign === '\\') isEscaped = true;
        else if (sign === '"') isText = !isText;
        else if (!isText && '{}'.includes(sign)) depth += sign === '{' ? 1 : -1;
        isWhole ||= sign === '}' && depth === 0;
      }
    },
    isWhole: () => isWhole,
  };
}

/**
 * Lets the first call of an answer pass, and nothing of the others: the agent runs the calls of one
 * answer at the same time, and the second often builds on the first. The model sends it again when
 * it has read what became of the first. Answers what each piece adds to that call.
 */
export function createFirstCall() {
  let call: { readonly place: unknown; readonly id: string; name: string } | undefined;
  const given = createArguments();
  let isOver = false;
  /** What has come of the last call behind it, which nobody runs. */
  let other: ReturnType<typeof createArguments> | undefined;
  let passedOver = 0;
  const passOver = (id: string, args: string): readonly JsonRecord[] => {
    // Some endpoints end the first call with an empty piece of its own.
    const isNew = id !== '' && id !== call?.id;
    if (isNew) other = createArguments();
    else if (args) other ??= createArguments();
    other?.add(args);
    passedOver += args.length;
    // Where the first call never becomes whole, nobody else would see that this one has no end.
    if (passedOver > MOST_PASSED_OVER) throw new Error('模型的回答没有尽头');
    return [];
  };
  const pass = (piece: JsonRecord, position: number): readonly JsonRecord[] => {
    const called = isRecord(piece.function) ? piece.function : {};
    const [id, name] = [rawTextOf(piece.id), rawTextOf(called.name)];
    // Some endpoints give the arguments as they are, and not as a text.
    const args = isRecord(called.arguments)
      ? JSON.stringify(called.arguments)
      : rawTextOf(called.arguments);
    const place = piece.index ?? position;
    if (!call) {
      call = { place, id: id || `call_${crypto.randomUUID()}`, name };
      given.add(args);
      return [{ index: 0, id: call.id, type: 'function', function: { name, arguments: args } }];
    }
    if (place !== call.place) return passOver(id, args);
    // Some endpoints give every call the place 0, others name the tool anew in every piece.
    const isOther = Boolean(id) && id !== call.id && name !== call.name;
    isOver ||= Boolean(name) && (isOther || given.isWhole());
    if (isOver) return passOver(id, args);
    const more = name === call.name ? '' : name;
    call.name += more;
    given.add(args);
    return [{ index: 0, function: { name: more, arguments: args } }];
  };
  /**
   * Whether the model is only writing what nobody runs. Where the other calls come whole, they are paid
   * for already, and the end of the answer still tells what it has cost.
   */
  const isDone = () => given.isWhole() && other !== undefined && !other.isWhole();
  /** Whether there is a call that can be run: it may break off with its answer. */
  return { pass, isUsable: given.isWhole, isDone };
}
