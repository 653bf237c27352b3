/** Outside text may hold NUL characters, which would end the prompt for the agent program. */
export const stripNullBytes = (text: string): string => text.replaceAll('\0', '\ufffd');
