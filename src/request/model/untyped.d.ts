// What we use of a library that brings no types.

declare module 'postman-collection/lib/superstring/dynamic-variables' {
  const makers: Record<string, { description: string; generator(): unknown }>
  export default makers
}
