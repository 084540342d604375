/** Where a stretch of a line with one colour begins. */
export interface Token {
  startIndex: number
  /** Class of the stretch: key, string, number, keyword, comment, operators, delimiter, tag, namespace or none. */
  scopes: string
}

const keywords = /^(?:true|false|null|~)$/i
const numbers = /^[-+]?(?:\.?\d[\d_]*(?:\.\d*)?(?:e[-+]?\d+)?|0x[\da-f]+|0o[0-7]+|\.inf)$|^\.nan$/i

/** The class of an unquoted value. */
export function valueClass(text: string): string {
  if (keywords.test(text)) return 'keyword'
  return numbers.test(text) ? 'number' : 'string'
}
