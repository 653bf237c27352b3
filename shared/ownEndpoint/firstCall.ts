import { isRecord, type JsonRecord, parseJson, rawTextOf } from '../jsonValues';

interface Call {
  readonly place: unknown;
  readonly id: string;
  name: string;
  arguments: string;
}

const isWhole = ({ arguments: args }: Call) =>
  args.trimEnd().endsWith('}') && isRecord(parseJson(args));

/**
 * Lets the first call of an answer pass, and nothing of the others: the agent runs the calls of one
 * answer at the same time, and the second often builds on the first. The model sends it again when
 * it has read what became of the first. Answers what each piece adds to that call.
 */
export function createFirstCall() {
  let call: Call | undefined;
  let isOver = false;
  let hasOthers = false;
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
    if (place !== call.place) {
      hasOthers = true;
      return [];
    }
    // Some endpoints give every call the place 0, others name the tool anew in every piece.
    const isOther = Boolean(id) && id !== call.id && name !== call.name;
    isOver ||= Boolean(name) && (isOther || isWhole(call));
    if (isOver) return [];
    const more = name === call.name ? '' : name;
    call.name += more;
    call.arguments += args;
    return [{ index: 0, function: { name: more, arguments: args } }];
  };
  /** Whether nothing more can come of the answer. */
  const isDone = () => call !== undefined && (isOver || hasOthers) && isWhole(call);
  return { pass, isDone };
}
