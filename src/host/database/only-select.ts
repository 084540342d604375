import type { DialectId } from '../../datamodel/core/dialects'

const number = String.raw`(?:0x[\da-f]+|(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?)(?![\p{L}\p{M}\p{N}_$#@.])`
const sign = String.raw`(?!--|\/\*)[-+*/%=<>!&|^~?:.,;()]`
const comment = String.raw`\/\*(?:(?!\/\*)[^])*?\*\/`
const lineComment = String.raw`--[^\r\n]*`

/**
 * How a server takes a text apart. What fits nothing here is refused: nothing may be read as a piece of a name, text
 * or comment that the server takes for a word of its own.
 */
const tokens: Record<DialectId, RegExp> = {
  mysql: tokensOf({
    // Not those that the server runs.
    comment: String.raw`(?:--(?=\s|$)|#)[^\n]*|(?!\/\*M?!)${comment}`,
    quoted: String.raw`'(?:[^'\\]|\\[^]|'')*'|"(?:[^"\\]|\\[^]|"")*"|${'`(?:[^`]|``)*`'}`,
    word: String.raw`@{0,2}[\p{L}\p{M}_$][\p{L}\p{M}\p{N}_$]*|@`,
  }),
  sqlserver: tokensOf({
    comment: `${lineComment}|${comment}`,
    quoted: String.raw`'(?:[^']|'')*'|"(?:[^"]|"")*"|\[(?:[^\]]|\]\])*\]`,
    // Not the beginning of an amount, like $5: a word may follow it without a space.
    word: String.raw`[\p{L}\p{M}_@#][\p{L}\p{M}\p{N}_$@#]*`,
  }),
  oracle: tokensOf({
    comment: `${lineComment}|${comment}`,
    quoted: `'(?:[^']|'')*'|"[^"]*"`,
    // Not the beginning of a text that chooses its own quotes, like q'[it's]'.
    word: String.raw`(?!n?q')[\p{L}\p{M}_$#][\p{L}\p{M}\p{N}_$#]*`,
  }),
}

function tokensOf({ comment, quoted, word }: { comment: string; quoted: string; word: string }): RegExp {
  return new RegExp(
    `(?<blank>\\s+|${comment})|(?<quoted>${quoted})|(?<code>${number}|${word}|${sign})`,
    'giuy',
  )
}

const locks = 'FOR (?:UPDATE|SHARE)|LOCK IN'
const sequences = 'NEXT VALUE|NEXTVAL|SETVAL'

/**
 * What makes more of a SELECT than a question. Nearly all are reserved words: no column is called so without quotes.
 * SQL Server needs no sign between two statements, so there it is every word that begins one.
 */
const refused: Record<DialectId, RegExp> = {
  mysql: words(locks, sequences, 'INTO|PROCEDURE|DELETE|UPDATE'),
  sqlserver: words(
    sequences,
    'INTO|UPDLOCK|XLOCK|TABLOCKX|OPENQUERY|OPENROWSET|OPENDATASOURCE|SEND ON|(?:GET|MOVE|END) CONVERSATION',
    'MERGE(?! (?:JOIN|UNION))|USE(?! (?:HINT|PLAN))|PROC|PROCEDURE|TRIGGER',
    'ADD|ALTER|BACKUP|BEGIN|BREAK|BULK|CHECKPOINT|CLOSE|COMMIT|CONTINUE|CREATE|DBCC|DEALLOCATE|DECLARE|DELETE|DENY',
    'DROP|DUMP|EXEC|EXECUTE|EXIT|GOTO|GRANT|IF|INSERT|KILL|LOAD|OPEN|PRINT|RAISERROR|READTEXT|RECEIVE|RECONFIGURE|RESTORE',
    'RETURN|REVERT|REVOKE|ROLLBACK|SAVE|SET|SETUSER|SHUTDOWN|TRUNCATE|UPDATE|UPDATETEXT|WAITFOR|WHILE|WRITETEXT',
  ),
  // A package's function may write even while the transaction only reads: in one of its own. `a.b(+)` is a join, and
  // `a.b()` can't be told from a column anyway, as it may go without its brackets.
  oracle: words(
    locks,
    sequences,
    String.raw`INTO|FUNCTION|PROCEDURE|DELETE|UPDATE|(?<! DBMS_LOB )\. [^ ]+ \((?! (?:\+ )?\))`,
  ),
}

function words(...alternatives: string[]): RegExp {
  return new RegExp(` (?:${alternatives.join('|')})(?= )`)
}

/** On SQL Server each belongs to a statement of its own, or to the WITH that the first begins with. */
const furtherSelects = / (?<!^ | (?:\(|UNION|ALL|EXCEPT|INTERSECT) )SELECT(?= )/g

/**
 * The one SELECT that `sql` consists of, without comments and closing semicolon. Throws for everything else, and when
 * in doubt: the server gets nothing that was not understood here.
 */
export function onlySelect(sql: string, dialect: DialectId): string {
  let text = ''
  /** The words and signs alone, with a space around each. */
  let shape = ' '
  let end = 0
  for (const { index, 0: token, groups = {} } of sql.matchAll(tokens[dialect])) {
    end = index + token.length
    text += groups.blank === undefined ? token : ' '
    if (groups.quoted !== undefined) shape += "'' "
    if (groups.code !== undefined) shape += `${token.toUpperCase()} `
  }
  if (end < sql.length) throw refusal(sql.slice(end, end + 20))
  shape = shape.replace(/(?:; )+$/, '')
  const [other] =
    /^ (?:\( )*(?!\( |SELECT |WITH )[^ ]*/.exec(shape) ??
    / ;/.exec(shape) ??
    refused[dialect].exec(shape) ??
    []
  if (other !== undefined) throw refusal(other)
  const selects = shape.match(furtherSelects)?.length ?? 0
  if (dialect === 'sqlserver' && selects > (shape.startsWith(' WITH ') ? 1 : 0)) throw refusal('SELECT')
  return text.replace(/[\s;]+$/, '')
}

const refusal = (near: string) =>
  new Error(`Only a single SELECT statement that reads can be run here; refused at “${near.trim()}”.`)
