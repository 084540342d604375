/** Every line of it: a line break in a name would let the rest run as SQL. */
export const sqlComment = (text: string): string =>
  text
    .split(/\r\n|[\n\v\f\r\u0085\u2028\u2029]/)
    .map((line) => `-- ${line}`)
    .join('\n')

/** A name from a document for the middle of a comment. */
export const onOneLine = (name: string): string => name.replace(/[\n\v\f\r\u0085\u2028\u2029]+/g, ' ')
