const TO_FULL_WIDTH = 0xfee0;

/**
 * Windows has no names with these signs. What is written to one with a colon even succeeds, and lies in a hidden
 * stream of an empty file. An author reads the same in the signs that Chinese has for them.
 */
export const possibleName = (path: string): string =>
  process.platform === 'win32'
    ? path.replace(/[<>:"|?*]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) + TO_FULL_WIDTH))
    : path;
