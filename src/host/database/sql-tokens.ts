import type { DialectId } from '../../datamodel/core/sql/dialects'

interface SqlToken {
  /** Space or a comment, something in quotes, or a word, number or sign. */
  kind: 'blank' | 'quoted' | 'code'
  text: string
}

/**
 * Takes a statement apart just where its server does. `unclear` begins with what fits nothing here: a name, text or
 * comment that ended elsewhere for the server would hide words from us.
 */
export function takeApart(sql: string, dialect: DialectId): { tokens: SqlToken[]; unclear: string } {
  const tokens: SqlToken[] = []
  let end = 0
  for (const { 0: text, groups = {} } of sql.matchAll(patterns[dialect])) {
    const kind = groups.blank !== undefined ? 'blank' : groups.quoted !== undefined ? 'quoted' : 'code'
    tokens.push({ kind, text })
    end += text.length
  }
  return { tokens, unclear: sql.slice(end) }
}

/** Servers differ in whether one comment may stand inside another, so none may. */
const comment = String.raw`\/\*(?:(?!\/\*)[^])*?\*\/`
const lineComment = String.raw`--[^\r\n]*`
/** A word that follows without a space is taken for one of its own by some servers, for a part of it by others. */
const number = String.raw`(?:0x[\da-f]+|(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?)(?![\p{L}\p{M}\p{N}_$#@.])`
/** Not the beginning of a comment that none of the above has taken. */
const sign = String.raw`(?!--|\/\*)[-+*/%=<>!&|^~?:.,;()]`

const patterns: Record<DialectId, RegExp> = {
  mysql: pattern({
    // The server runs what stands in /*! … */.
    comment: String.raw`(?:--(?=\s|$)|#)[^\n]*|(?!\/\*M?!)${comment}`,
    quoted: String.raw`'(?:[^'\\]|\\[^]|'')*'|"(?:[^"\\]|\\[^]|"")*"|${'`(?:[^`]|``)*`'}`,
    word: String.raw`@{0,2}[\p{L}\p{M}_$][\p{L}\p{M}\p{N}_$]*|@`,
  }),
  sqlserver: pattern({
    comment: `${lineComment}|${comment}`,
    quoted: String.raw`'(?:[^']|'')*'|"(?:[^"]|"")*"|\[(?:[^\]]|\]\])*\]`,
    // Not the beginning of an amount, like $5: a word may follow it without a space.
    word: String.raw`[\p{L}\p{M}_@#][\p{L}\p{M}\p{N}_$@#]*`,
  }),
  oracle: pattern({
    comment: `${lineComment}|${comment}`,
    quoted: `'(?:[^']|'')*'|"[^"]*"`,
    // Not the beginning of a text that chooses its own quotes, like q'[it's]'.
    word: String.raw`(?!n?q')[\p{L}\p{M}_$#][\p{L}\p{M}\p{N}_$#]*`,
  }),
}

function pattern({ comment, quoted, word }: { comment: string; quoted: string; word: string }): RegExp {
  return new RegExp(`(?<blank>\\s+|${comment})|(?<quoted>${quoted})|${number}|${word}|${sign}`, 'giuy')
}
