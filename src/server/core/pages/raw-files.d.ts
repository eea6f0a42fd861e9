/** Files that are built into the program as texts. */
declare module '*?raw' {
  const text: string;
  export default text;
}

/** Files that are built into the program as data addresses. */
declare module '*?inline' {
  const address: string;
  export default address;
}
