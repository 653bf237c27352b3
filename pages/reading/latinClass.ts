/** How a text in Latin letters is set. Its beginning tells, since an editor asks anew with each key. */
export const latinClass = (text: string) => {
  const start = text.slice(0, 2000);
  return start.replace(/[^a-zà-ÿ]/gi, '').length > start.length / 2 && 'is-latin';
};
