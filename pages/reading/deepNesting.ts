/**
 * A line that opens more than a hundred lists or quotes, each in the one before. The parser needs
 * seconds for some of them and cannot come back from others: no author writes so, but a model that is
 * caught in a loop does. A line of nothing but "* * *" parts two scenes, however long it is.
 */
const DEEP_LINE =
  /^(?![ \t]*([-*])(?:[ \t]*\1)*[ \t]*$)[ \t]*(?:(?:>|(?:[-*+]|\d{1,9}[.)])[ \t])[ \t]*){101}/m;

export const isNestedTooDeep = (text: string): boolean => DEEP_LINE.test(text);
