declare module 'opencc-js/dict/TSCharacters' {
  const letters: string;
  export default letters;
}
