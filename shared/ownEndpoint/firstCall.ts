import { isRecord, type JsonRecord, parseJson, rawTextOf } from '../jsonValues';

interface Call {
  readonly place: unknown;
  readonly id: string;
  name: string;
  arguments: string;
}

/** Far more than a model writes in one call. */
const MOST_PASSED_OVER = 200_000;

const isWhole = (args: string) => args.trimEnd().endsWith('}') && isRecord(parseJson(args));

/**
 * Lets the first call of an answer pass, and nothing of the others: the agent runs the calls of one
 * answer at the same time, and the second often builds on the first. The model sends it again when
 * it has read what became of the first. Answers what each piece adds to that call.
 */
export function createFirstCall() {
  let call: Call | undefined;
  let isOver = false;
  /** What has come of the last call behind it, which nobody runs. */
  let other: string | undefined;
  const passOver = (id: string, args: string): readonly JsonRecord[] => {
    // Some endpoints end the first call with an empty piece of its own.
    const isNew = id !== '' && id !== call?.id;
    if (isNew || args) other = (isNew ? '' : (other ?? '')) + args;
    // Nobody else counts it: where the first call never becomes whole, it might have no end.
    if (other && other.length > MOST_PASSED_OVER) throw new Error('模型的回答没有尽头');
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
      call = { place, id: id || `call_${crypto.randomUUID()}`, name, arguments: args };
      const { id: callId } = call;
      return [{ index: 0, id: callId, type: 'function', function: { name, arguments: args } }];
    }
    if (place !== call.place) return passOver(id, args);
    // Some endpoints give every call the place 0, others name the tool anew in every piece.
    const isOther = Boolean(id) && id !== call.id && name !== call.name;
    isOver ||= Boolean(name) && (isOther || isWhole(call.arguments));
    if (isOver) return passOver(id, args);
    const more = name === call.name ? '' : name;
    call.name += more;
    call.arguments += args;
    return [{ index: 0, function: { name: more, arguments: args } }];
  };
  /** Whether there is a call that can be run: it may break off with its answer. */
  const isUsable = () => call !== undefined && isWhole(call.arguments);
  /**
   * Whether the model is only writing what nobody runs. Where the other calls come whole, they are paid
   * for already, and the end of the answer still tells what it has cost.
   */
  const isDone = () => isUsable() && other !== undefined && !isWhole(other);
  return { pass, isUsable, isDone };
}
