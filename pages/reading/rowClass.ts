/** Only a model that is caught in a loop writes so, or somebody who means harm. */
const LONG_ROW = /([^\n]{1,3}?)\1{499}/;

/** How a text is set that holds such a row: else the browser measures what is left of it anew for each line. */
export const rowClass = (text: string) => LONG_ROW.test(text) && 'has-long-row';
