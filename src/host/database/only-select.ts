import type { DialectId } from '../../datamodel/core/sql/dialects'
import { unknownFunction } from './known-functions'
import { takeApart } from './sql-tokens'

/**
 * The one SELECT that `sql` consists of, without comments and closing semicolon. Throws for everything else.
 *
 * 1. The text is taken apart as the server does it, and the server gets only what was understood here.
 * 2. It begins like a SELECT, and no other statement follows.
 * 3. No word in it makes more of a SELECT than a question, and it calls only functions that do nothing but compute.
 *
 * The session that runs it keeps no change either.
 */
export function onlySelect(sql: string, dialect: DialectId): string {
  const { tokens, unclear } = takeApart(sql, dialect)
  if (unclear) throw refusal(unclear.slice(0, 20))

  const code = tokens
    .filter(({ kind }) => kind !== 'blank')
    .map(({ kind, text }) => (kind === 'quoted' ? "''" : text.toUpperCase()))
  while (code.at(-1) === ';') code.pop()
  /** Words and signs with a space around each, so that ` INTO ` is a word and nothing else. */
  const words = ` ${code.join(' ')} `

  if (!/^ (?:\( )*(?:SELECT|WITH) /.test(words)) throw refusal(code.find((word) => word !== '(') ?? '')
  const found = / ; /.exec(words) ?? refused[dialect].exec(words)
  if (found) throw refusal(found[0])
  if (dialect === 'sqlserver' && hasSecondSelect(words)) throw refusal('SELECT')
  const call = unknownFunction(code, dialect)
  if (call)
    throw new Error(`Only functions that are known to change nothing can be called here, not “${call}”.`)

  return tokens
    .map(({ kind, text }) => (kind === 'blank' ? ' ' : text))
    .join('')
    .replace(/[\s;]+$/, '')
}

const refusal = (near: string) =>
  new Error(`Only a single SELECT statement that reads can be run here; refused at “${near.trim()}”.`)

const anyOf = (...words: string[]) => new RegExp(` (?:${words.join('|')}) `)

/** They write, call or lock, or count a sequence on. No column is called so without quotes, save the last two. */
const everywhere = 'INTO|DELETE|UPDATE|PROCEDURE|NEXT VALUE|NEXTVAL|SETVAL'

const refused: Record<DialectId, RegExp> = {
  mysql: anyOf(everywhere, 'FOR SHARE|LOCK IN'),
  // A package's function may go without its brackets.
  oracle: anyOf(
    everywhere,
    'FUNCTION',
    String.raw`(?!DBMS_(?:LOB|RANDOM) )(?:APEX|CTX|DBMS|OWA|UTL)_[^ ]+ \.`,
  ),
  sqlserver: anyOf(
    everywhere,
    'UPDLOCK|XLOCK|TABLOCKX|OPENQUERY|OPENROWSET|OPENDATASOURCE',
    // No sign is needed between two statements here, so this is every word that begins one.
    'ADD|ALTER|BACKUP|BEGIN|BREAK|BULK|CHECKPOINT|CLOSE|COMMIT|CONTINUE|CREATE|DBCC|DEALLOCATE|DECLARE|DENY|DROP',
    'DUMP|EXEC|EXECUTE|EXIT|GOTO|GRANT|IF|INSERT|KILL|LOAD|MERGE(?! (?:JOIN|UNION) )|OPEN|PRINT|PROC|RAISERROR',
    'READTEXT|RECEIVE|RECONFIGURE|RESTORE|RETURN|REVERT|REVOKE|ROLLBACK|SAVE|SET|SETUSER|SHUTDOWN|TRIGGER|TRUNCATE',
    'UPDATETEXT|USE(?! (?:HINT|PLAN) )|WAITFOR|WHILE|WRITETEXT|SEND ON|(?:GET|MOVE|END) CONVERSATION',
  ),
}

/** One that is neither joined to the first, nor in brackets, nor what a WITH is for. */
function hasSecondSelect(words: string): boolean {
  const others = words.match(/(?<! (?:\(|UNION|ALL|EXCEPT|INTERSECT)) SELECT(?= )/g) ?? []
  return others.length > (words.startsWith(' ( ') ? 0 : 1)
}
