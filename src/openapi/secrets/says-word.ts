/** Their texts are the author's words, while an example or a default may be somebody's own. */
const ownMembers =
  /^(?:\$ref|description|format|in|name|openapi|operationId|propertyName|scheme|summary|swagger|title|type|version|\w*url)$/i

const mostSeen = 200

/**
 * Whether a document says a word by itself: in a sentence, as a name, or as one of the values to choose from. That is told
 * from its text, since a large document is not to be read for a single word.
 */
export function saysByItself(text: string, word: string): boolean {
  let at = text.indexOf(word)
  for (let seen = 0; at >= 0 && seen < mostSeen; seen++) {
    const before = text.slice(Math.max(0, at - 80), at)
    const isWhole = !/\w$/.test(before) && !/\w/.test(text[at + word.length] ?? '')
    const member = /(?<![\w$.-])([\w$.-]+)["']?[ \t]*:[ \t]*["']?$/.exec(before)?.[1]
    if (isWhole && (!member || ownMembers.test(member))) return true
    at = text.indexOf(word, at + word.length)
  }
  return false
}
