/** Files that are built into the program as texts. */
declare module '*?raw' {
  const text: string;
  export default text;
}
