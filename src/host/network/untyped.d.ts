/**
 * Types the default export of a WebAssembly import ending in "?url&inline" as a string.
 */
declare module '*.wasm?url&inline' {
  const url: string
  export default url
}
