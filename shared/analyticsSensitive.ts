/** Names of properties that may hold an author's words, a path or a secret. */
export const SENSITIVE_KEY_PATTERN =
  /prompt|completion|response|content|token|secret|password|cookie|authorization|stack|file.?(?:path|name)/i;
