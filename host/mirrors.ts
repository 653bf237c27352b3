import { messageOf } from '../shared/messageOf';

/**
 * Asks one address after another, each once, until one answers.
 * @param refusal what is said when none did, from what was wrong with each
 */
export async function askMirrors<T>(
  addresses: readonly string[],
  ask: (address: string) => Promise<T>,
  refusal: (errors: readonly string[], asked: readonly string[]) => string,
): Promise<{ readonly address: string; readonly answer: T }> {
  const asked = [...new Set(addresses)];
  const errors: string[] = [];
  for (const address of asked) {
    try {
      return { address, answer: await ask(address) };
    } catch (error) {
      errors.push(messageOf(error));
    }
  }
  throw new Error(refusal(errors, asked));
}
