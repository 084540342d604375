/*
 * Lists saved connections, runs a single SELECT on one of them, and opens a prefilled dialog for a
 * new one. Arguments arrive as untyped JSON; the functions at the top narrow them or throw, and
 * attempt turns what is thrown into a failed result. The ids from the list are what a query needs,
 * and its rows are cut to a limit and written as text before they leave. Preparing a connection
 * goes through one shared check, before the question, for its wording and again at the run.
 */
import { startOf } from '../../base/clipped'
import type { JsonObject } from '../../base/record'
import { isText, textOf } from '../../base/record'
import { useConnectionDraftStore } from '../../datamodel/connections/connection-draft-store'
import { isDatabaseAvailable } from '../../datamodel/connections/database-api'
import { useDatabaseConnectionStore } from '../../datamodel/connections/database-connection-store'
import { runReadOnlyQuery } from '../../datamodel/connections/read-only-query'
import { type DialectId, sqlDialects } from '../../datamodel/core/sql/dialects'
import { i18n } from '../../locales/i18n'
import { goTo } from '../../platform/navigation'
import {
  type AssistantTool,
  attempt,
  emptyToolParameters,
  parametersOf,
  toolText,
  trimmedArgument,
} from './assistant-tool'
import { rowsAsText } from './rows-as-text'

/**
 * The single source for the hints, the enum in the parameters and isDialect, so a new dialect
 * reaches them all.
 */
export const databaseDialects = Object.keys(sqlDialects) as DialectId[]
export const dialectsHint = databaseDialects.map((dialect) => `"${dialect}"`).join('|')
export const isDialect = (value: unknown): value is DialectId =>
  databaseDialects.some((dialect) => dialect === value)

/**
 * Whole words count wherever they stand, even in a quoted value. A name such as updated_at passes,
 * because the letter after "update" leaves no word boundary.
 */
const writingWords =
  /\b(?:insert|update|delete|drop|alter|create|truncate|replace|grant|revoke|call|exec|execute|into)\b/i

/** Who may sign in, with what, and what others ask: none of it is about the API. */
const systemTables = new RegExp(
  [
    '(?:information_schema|mysql|performance_schema|sys|xdb|dbsnmp)\\s*\\.\\s*\\w',
    '(?:master|model|msdb|tempdb)\\s*\\.\\s*(?:\\.|dbo\\b|sys\\b)',
    '(?:(?:cdb|dba)_\\w+|g?v\\$\\w+|(?:link|user)\\$|sys(?:logins|users|xlogins))(?![\\w$])',
    '(?:all|user)_(?:credentials|db_links|objects|source|tab_columns|tables|users|views)(?!\\w)',
  ]
    .map((form) => `(?<![\\w$.])${form}`)
    .join('|'),
  'i',
)

/** In quotes, names are still those names. */
const bareNames = (sql: string): string => sql.replace(/["'`[\]]/g, '')

/** Tells the model early what the host would refuse; the host alone decides. */
function checkSelectStatement(sql: string): void {
  if (!sql.trim()) throw new Error('A SELECT statement is required.')
  // Looks at the whole text, since the split below would part a semicolon from the comment that
  // follows it.
  if (/\*\/|;\s*\/\*/.test(sql)) {
    throw new Error('Statement contains comment terminators and cannot be run.')
  }
  // Blank pieces don't count, so "SELECT 1;" is one statement and "SELECT 1; DROP TABLE pets" is
  // two. Text of semicolons alone leaves none and fails as well. A semicolon inside a quoted value
  // also splits.
  const [statement = '', ...others] = sql.split(';').filter((piece) => piece.trim())
  if (!statement || others.length > 0) {
    throw new Error('Run exactly one SELECT statement (no stacked queries).')
  }
  // A query that opens with WITH is refused too.
  if (!/^\s*select\b/i.test(statement)) throw new Error('Only a single SELECT statement can be run.')
  if (writingWords.test(statement)) throw new Error('Only read-only SELECT queries are allowed.')
  // Quotes and brackets go first: "[master]..[syslogins]" turns into "master..syslogins", which
  // the pattern for two dots after master then finds.
  if (systemTables.test(bareNames(statement))) throw new Error('System tables are closed to the assistant.')
}

function rowLimit(value: unknown): number {
  // Null and undefined become NaN and so get the default of 50; Number(null) alone would be 0 and
  // end as 1. Otherwise 2.7 gives 2, 0 gives 1, 500 gives 100 and "abc" gives 50.
  const limit = Math.floor(Number(value ?? Number.NaN))
  return Number.isFinite(limit) ? Math.min(Math.max(limit, 1), 100) : 50
}

function checkConnectionDraft(args: JsonObject) {
  if (!isDatabaseAvailable()) throw new Error(i18n.t('aiChat.host.dbConnectionsDesktopOnly'))
  // The mere presence of such a key is refused, even with an empty value, so the model learns that
  // this way is closed.
  if (['password', 'pass', 'secret'].some((name) => Object.hasOwn(args, name))) {
    throw new Error(
      'Database passwords cannot be provided through chat. Prefill the other fields and the user enters the password in the connection dialog.',
    )
  }
  // Trims before cutting, so blanks in front don't use up the length.
  const field = (name: string, length: number) => startOf(textOf(args[name]).trim(), length)
  const host = field('host', 255)
  if (!host) throw new Error('Argument "host" is required.')
  // A blank port means none. Number('') would be 0 and fail the range below, while "5432" is read
  // as 5432.
  const port = textOf(args.port).trim() ? Number(args.port) : undefined
  if (port !== undefined && !(Number.isInteger(port) && port >= 1 && port <= 65_535)) {
    throw new Error('Port must be an integer between 1 and 65535.')
  }
  // An unknown dialect becomes mysql without an error; the question to the user names the one that
  // was taken.
  return {
    dialect: isDialect(args.dialect) ? args.dialect : 'mysql',
    host,
    port,
    name: field('name', 120),
    user: field('user', 120),
    database: field('database', 120),
  }
}

/** The user's saved databases. Nothing here can change one. */
export const databaseTools: AssistantTool[] = [
  {
    id: 'database.listProfiles',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Lists the saved, read-only database connections: id, name, dialect, host, port, user, database. Passwords are never included. The id is the one for database.runSelect. Use it to list or show saved databases or connections: call it directly, then report the rows that it returns. Never announce that you fetch the list and stop without the call.',
    run: () =>
      attempt(toolText('db.listConnections'), async () => {
        // Awaited before the state is read, since the profiles come from the store right after.
        await useDatabaseConnectionStore.getState().hydrate()
        // Picks the fields by name, so a password or a field added to profiles later stays out
        // unless it is listed here. Empty port, user and database are dropped.
        const profiles = useDatabaseConnectionStore
          .getState()
          .profiles.map(({ id, name, dialect, host, port, user, database }) => ({
            id,
            name,
            dialect,
            host,
            ...(port && { port }),
            ...(user && { user }),
            ...(database && { database }),
          }))
        return { count: profiles.length, profiles }
      }),
  },
  {
    id: 'database.runSelect',
    risk: 'read',
    isShownFirst: true,
    argsHint: '{ profileId: string, sql: "SELECT ...", limit?: number }',
    parameters: parametersOf(
      {
        profileId: { type: 'string', description: 'Id of a saved connection from database.listProfiles.' },
        sql: {
          type: 'string',
          description: 'A single read-only SELECT statement. Writes and DDL are blocked.',
        },
        limit: {
          type: 'integer',
          minimum: 1,
          maximum: 100,
          default: 50,
          description: 'The most rows to return.',
        },
      },
      'profileId',
      'sql',
    ),
    description:
      'Runs one read-only SELECT on a saved connection. The user sees the rows first, and you get them once they agree. It is always read-only: the host process blocks writes and DDL. System tables are closed. Use it to query or inspect data of a saved connection, or when the user gives a SELECT. Call database.listProfiles first when you know no profile id.',
    run: (args) =>
      attempt(toolText('db.runSelect'), async () => {
        if (!isDatabaseAvailable()) throw new Error(i18n.t('aiChat.host.dbQueriesDesktopOnly'))
        const profileId = trimmedArgument(args.profileId)
        if (!profileId) throw new Error('Argument "profileId" is required.')
        // Anything but text becomes an empty statement, which the check refuses with its own
        // message.
        const sql = isText(args.sql) ? args.sql : ''
        checkSelectStatement(sql)
        const found = await runReadOnlyQuery(profileId, sql)
        // The limit cuts the rows only after the query has run. The other fields of the result
        // stay as they were, so the count can still say "2 / 70". The statement stands on top for
        // the user to judge the rows by.
        return `${sql.trim()}\n\n${rowsAsText({ ...found, rows: found.rows.slice(0, rowLimit(args.limit)) })}`
      }),
  },
  {
    id: 'database.prefillConnection',
    risk: 'write',
    argsHint: `{ dialect?: ${dialectsHint}, host: string, port?: number, user?: string, database?: string, name?: string }`,
    parameters: parametersOf(
      {
        name: { type: 'string', description: 'A name for the connection.' },
        dialect: { type: 'string', enum: databaseDialects, description: 'The kind; "mysql" when omitted.' },
        host: {
          type: 'string',
          description: 'The host, for example an IP address or an internal host name.',
        },
        port: {
          type: 'integer',
          minimum: 1,
          maximum: 65_535,
          description: 'The port, for example 3306 for MySQL.',
        },
        user: { type: 'string', description: 'The name of the database user.' },
        database: { type: 'string', description: 'The default database or schema.' },
      },
      'host',
    ),
    description:
      'Opens the dialog for a new connection on the data-model page, filled in with dialect, host, port, user and database; the user checks it and enters the password. Passwords are never accepted here. Use it to create, add, connect or configure a database connection.',
    check: checkConnectionDraft,
    describe(args) {
      // Checks anew instead of relying on the earlier check, as the arguments are still raw here.
      const { dialect, host, port, name, user, database } = checkConnectionDraft(args)
      // Parts that are empty drop out: the name Shop, port 1433 and database pets without a user
      // give "Shop, :1433, pets". With a host alone nothing is left, and the detail stays one
      // line.
      const rest = [name, port && `:${port}`, user, database].filter(Boolean).join(', ')
      return {
        title: toolText('db.prefillTitle'),
        detail: [toolText('db.prefillDetail', { dialect, host }), rest].filter(Boolean).join('\n'),
      }
    },
    run: (args) =>
      attempt(toolText('db.prefill'), () => {
        const draft = checkConnectionDraft(args)
        // Stored before the page changes, so the draft is there when the page opens.
        useConnectionDraftStore.getState().requestDraft(draft)
        goTo('/models')
        const { dialect, host } = draft
        const note = 'The connection dialog is open and the password field is blank.'
        return { opened: true, dialect, host, note }
      }),
  },
]
