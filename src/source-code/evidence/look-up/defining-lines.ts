/**
 * Judges by the text right around a name, without parsing, whether it is defined there: a keyword
 * before it settles this at once, otherwise the shape of the line counts.
 */
const keyword =
  /\b(?:class|const|def|enum|fn|fun|func|function\*?|input|interface|let|macro_rules!|message|model|object|record|struct|table|trait|type|val|var)[ \t]+(?:\([^()]*\)[ \t]*)?[$&*"'`]?$/i
/** `public async Task<Role> `, `exports.`, `"` */
const mayName = /^[ \t]*(?:[\w<>[\],.?@$&*()-]+[ \t]+){0,8}(?:[\w$.]+(?:\.|->))?["'`$]?$/
/**
 * `return orders(` would pass `mayName` too, yet only uses the name.
 */
const doesOther = /^[ \t]*(?:await|case|else|from|if|import|new|package|return|throw|use|using|yield)\b/
/**
 * `m` lets `$` match at a line end, as the text tested may run into following lines.
 */
const isNamed = /^["'`]?\??(?:<[^<>]*>)?[ \t]*(?:[(:={,;]|$)/m
/** `define('orders', {`, `__tablename__ = 'orders'` */
const isKnownBy = /(?:[(=]|:)[ \t]*["'`]$/

const mostPlaces = 200
const longestBefore = 200

/** Whether lines of a text look as if they defined this name: 2 surely, 1 perhaps, 0 not at all. */
export function definesIn(text: string, name: string): number {
  let best = 0
  let places = 0
  for (
    let at = text.indexOf(name);
    at >= 0 && places < mostPlaces;
    at = text.indexOf(name, at + name.length)
  ) {
    const end = at + name.length
    // Skips `orders` within `reorders`, without counting it towards `mostPlaces`.
    if (/\w/.test(text[at - 1] ?? '') || /\w/.test(text[end] ?? '')) continue
    places++
    const near = text.slice(Math.max(0, at - longestBefore), at)
    const before = near.slice(near.lastIndexOf('\n') + 1)
    if (keyword.test(before)) return 2
    const after = text.slice(end, end + 40)
    const isLikely = (mayName.test(before) && !doesOther.test(before)) || isKnownBy.test(before)
    // No return yet: a later place may still give 2.
    if (isLikely && isNamed.test(after)) best = 1
  }
  return best
}
