import { isRecord, type JsonRecord, listOf, rawTextOf } from '../../shared/jsonValues';
import { wireNameOf } from './toolDefinitions';

/** A call of the model, and what it was shown in answer: of a long one only the two ends. */
export interface AnsweredCall {
  readonly name: string;
  readonly input: string;
  readonly answer: string;
  /** It came to nothing. */
  readonly isRefused: boolean;
}

/** How the agent program begins its answer to a call that it does not carry out. */
const REFUSAL =
  /^(?:unsupported call|failed to parse function arguments|(?:apply_patch verification|exec_command|write_stdin) failed|err): /;

/** The workbench's own tools are answered for in parts: how long it took comes first. */
function answerOf({ output }: JsonRecord): string {
  const last = listOf(output).at(-1);
  return rawTextOf(isRecord(last) ? last.text : output);
}

/** Whoever asks to see a picture gets the picture, or the reason why there is none. */
const isRefusal = ({ name }: JsonRecord, answer: string) =>
  REFUSAL.test(answer) || (name === 'view_image' && answer !== '');

const isAnswer = ({ type }: JsonRecord) => `${type}`.endsWith('_call_output');

/**
 * The calls that were answered since the agent program's last request. Of those that it has refused it tells
 * the model alone.
 */
export function answeredCalls({ input }: JsonRecord): AnsweredCall[] {
  const items = listOf(input).filter(isRecord);
  const answers = items.slice(items.findLastIndex((item) => !isAnswer(item)) + 1);
  return answers.flatMap((item) => {
    const answer = answerOf(item);
    // Some models number the calls of each answer anew: the last one of that id is meant.
    const call = items.findLast((each) => each.call_id === item.call_id && !isAnswer(each));
    if (!call) return [];
    const told = rawTextOf(call.arguments ?? call.input);
    return [{ name: wireNameOf(call), input: told, answer, isRefused: isRefusal(call, answer) }];
  });
}
