// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { useConnectionDraftStore } from '../../datamodel/connections/connection-draft-store'
import { useDatabaseConnectionStore } from '../../datamodel/connections/database-connection-store'
import type { DatabaseDesign } from '../../datamodel/core/design/database-design'
import { designKey, useDataModelDesignsStore } from '../../datamodel/designs/designs-store'
import { callTool, openDocument } from './test/call-tool'
import { createToolHarness } from './tool-harness'

/**
 * Has a password so that the listing can be shown to leave it out.
 */
const profile = { id: 'p', name: 'Shop', dialect: 'sqlserver', host: 'db', password: 'hidden' } as const
/**
 * Each note is longer than the 200 characters that a cell keeps, and the value of p comes back
 * inside log, where it must be hidden as well.
 */
const rows = Array.from({ length: 60 }, (_, id) => ({
  id,
  note: 'x'.repeat(250),
  password: 's3cret-hash',
  p: 'hunter22x',
  log: 'in with hunter22x',
}))
/**
 * The column "gone" is in no row and so shows as NULL. The rowCount of 70 is above the 60 rows
 * handed over, which makes a count line such as "2 / 70".
 */
const query = vi.fn(async () => ({
  success: true,
  rows,
  secretColumns: ['password', 'p'],
  columnsOut: ['id', 'note', 'password', 'gone', 'p', 'log'],
  rowCount: 70,
  capped: 200,
}))
const columns = [{ name: 'id', dataType: 'bigint', nullable: false, isPrimaryKey: true }]

// The document has one operation, whose Pet schema has id and name. Both live tables have only id:
// pets therefore lacks a column, and old belongs to no schema.
beforeEach(() => {
  openDocument(`openapi: 3.1.0
paths: { /pets: { get: { responses: { 200: { content: { application/json: { schema: { $ref: '#/components/schemas/Pet' } } } } } } } }
components: { schemas: { Pet: { type: object, properties: { id: { type: integer }, name: { type: string } } } } }`)
  vi.stubGlobal('databaseApi', {
    query,
    listProfiles: async () => ({ success: true, profiles: [profile] }),
    listTables: async () => ({ success: true, tables: [{ name: 'pets' }, { name: 'old' }] }),
    tableColumns: async () => ({ success: true, columns }),
    listForeignKeys: async () => ({ success: true, foreignKeys: [] }),
    listIndexes: async () => ({ success: true, indexes: [] }),
  })
})

test('the model sees connections without passwords, and rows as far as they help', async () => {
  const listed = await callTool('database.listProfiles')
  expect(listed.output).toEqual({
    count: 1,
    profiles: [{ id: 'p', name: 'Shop', dialect: 'sqlserver', host: 'db' }],
  })
  // Splits the text that the user is asked about into lines: the statement, a blank line, the
  // count, the header, then the rows. Index 2 is thus the count and the last line the last row.
  const select = async (limit: unknown) => {
    const { asked = '' } = await callTool('database.runSelect', { profileId: 'p', sql: 'SELECT *;', limit })
    return asked.split('\n')
  }
  expect(await select(2)).toEqual([
    ...['SELECT *;', '', '2 / 70', 'id | note | password | gone | p | log'],
    `0 | ${'x'.repeat(200)}… | [redacted] | NULL | [redacted] | in with [redacted]`,
    `1 | ${'x'.repeat(200)}… | [redacted] | NULL | [redacted] | in with [redacted]`,
  ])
  // No column is marked as secret here. The value is hidden because the name beside it tells of a
  // password, and it must vanish from the note too.
  const setting = { name: 'smtp_password', value: 'm41lRelayPw_9', note: 'm41lRelayPw_9 since May' }
  const found = { secretColumns: [], columnsOut: Object.keys(setting), rowCount: 1, capped: 200 }
  query.mockResolvedValueOnce({ success: true, rows: [setting as never], ...found })
  expect((await select(1)).at(-1), 'a table of settings').toBe(
    'smtp_password | [redacted] | [redacted] since May',
  )
  // As many as somebody reads who decides about them.
  expect((await select(500))[2]).toBe('11 / 70')
  // A limit of 0 is raised to 1 and doesn't fall back to the default of 50.
  expect((await select(0))[2]).toBe('1 / 70')
})

test('a model gets rows only once the user has seen them and agreed', async () => {
  const harness = createToolHarness('shop')
  // The alias model and the table user_pets come close to closed names such as "model..x" and
  // "user_tables", yet this statement has to pass.
  const call = {
    tool: 'database.runSelect',
    args: { profileId: 'p', sql: 'SELECT model.user_id AS number FROM user_pets model' },
  }
  // Two equal calls leave two cards, one to refuse and one to agree to.
  const answers = [await harness.execute(call), await harness.execute(call)]
  // The text for the user opens with the statement, so its alias "number" would turn up here if
  // that text had slipped into an answer.
  expect(JSON.stringify(answers)).not.toContain('number')
  const [shown, refused] = harness.takeCards().filter((card) => card.type === 'tool-confirm')
  expect(await harness.resolveConfirmation(refused!.confirmId, false)).toEqual({ status: 'denied' })
  // Both calls have already queried. Cleared now, the mock shows that agreeing hands on the very
  // text that was shown, without a second query whose rows the user would not have seen.
  query.mockClear()
  expect(await harness.resolveConfirmation(shown!.confirmId, true)).toEqual({
    status: 'applied',
    found: shown!.detail,
  })
  expect(query).not.toHaveBeenCalled()
})

// The order of the checks decides the message: the second statement contains DROP, but is turned
// down for being two statements before the writing words are looked for.
test.each<[string, string]>([
  ['DELETE FROM pets', 'Only a single SELECT statement can be run.'],
  ['SELECT 1; DROP TABLE pets', 'Run exactly one SELECT statement (no stacked queries).'],
  ['SELECT * INTO copy FROM pets', 'Only read-only SELECT queries are allowed.'],
  ['SELECT 1 /* a */', 'Statement contains comment terminators and cannot be run.'],
  ['', 'A SELECT statement is required.'],
  ...[
    ...['SELECT * FROM mysql.user', 'SELECT u FROM `mysql` . `user`'],
    ...['SELECT name FROM sys.sql_logins', 'SELECT * FROM [master]..[syslogins]', 'SELECT * FROM DBA_USERS'],
    ...['SELECT spare4 FROM sys.user$', 'SELECT * FROM v$session', 'SELECT * FROM INFORMATION_SCHEMA.TABLES'],
  ].map((sql): [string, string] => [sql, 'System tables are closed to the assistant.']),
])('%j does not even reach the host', async (sql, error) => {
  // The mock is shared by the tests, so calls from earlier ones would count otherwise.
  query.mockClear()
  expect((await callTool('database.runSelect', { profileId: 'p', sql })).error).toBe(error)
  expect(query).not.toHaveBeenCalled()
})

test('a connection is prepared for the user, who alone enters the password', async () => {
  const prefill = (args: object) => callTool('database.prefillConnection', { host: ' db ', ...args })
  // An empty password is refused as well, because the key counts and not its value.
  expect(await prefill({ password: '' })).toMatchObject({ status: 'error' })
  expect(await prefill({ port: 0 })).toMatchObject({ error: 'Port must be an integer between 1 and 65535.' })
  // Looked at before the first valid call, so it proves that refused ones leave no draft behind.
  expect(useConnectionDraftStore.getState().draft).toBeUndefined()
  // The host loses its blanks, and an empty port counts as none instead of as 0, which would be
  // out of range.
  expect(await prefill({ dialect: 'oracle', port: '' })).toMatchObject({
    asked: 'Open the oracle connection dialog for db (password entered by you)',
    status: 'applied',
  })
  // Neither a port nor a password went in: the store adds both, the port as text and by dialect.
  expect(useConnectionDraftStore.getState().draft).toMatchObject({ host: 'db', port: '1521', password: '' })
})

test('the tables that the API needs are held against the connected database', async () => {
  // Runs before any connection is made, so the dialect falls through to mysql.
  const alone = (await callTool('datamodel.reconcile', { includeSql: false })).output
  expect(alone).toMatchObject({ dialect: 'mysql', layers: { observed: { connected: false } } })
  expect(alone.layers.proposed).toMatchObject({ note: expect.stringContaining('SQL omitted') })
  expect(alone.layers.proposed.migrationPlan[0]).not.toHaveProperty('sql')

  // Loads the profiles before one is connected by its id; from then on the dialect is that of the
  // profile.
  await useDatabaseConnectionStore.getState().hydrate()
  await useDatabaseConnectionStore.getState().connect('p')
  const { output } = await callTool('datamodel.reconcile', { includeColumns: false })
  expect(output).toMatchObject({
    dialect: 'sqlserver',
    layers: {
      observed: {
        connected: true,
        database: { tableCount: 2 },
        orphanTables: [{ table: 'old', columns: ['id'] }],
      },
      modeled: { tables: [{ table: 'pets', status: 'drift', impactedOperations: ['GET /pets'] }] },
    },
  })
  // A dialect in the call goes before that of the connected database.
  const report = await callTool('datamodel.report', { dialect: 'oracle' })
  expect(report.output).toMatchObject({ dialect: 'oracle', mermaid: expect.stringMatching('erDiagram') })
  expect((await callTool('datamodel.report', { dialect: 'sqlite' })).error).toContain('(got "sqlite")')
})

test('a database that can not be read whole is told from none', async () => {
  await useDatabaseConnectionStore.getState().connect('p')
  // Replaced only after connecting: the store still says connected while the catalog can't be
  // read. The result must then carry the error and count as not connected.
  vi.stubGlobal('databaseApi', { listTables: async () => ({ success: false, error: 'Connection lost.' }) })
  expect((await callTool('datamodel.reconcile')).output).toMatchObject({
    databaseError: 'Connection lost.',
    layers: { observed: { connected: false } },
  })
})

test('where tables were designed and saved, they are the ones', async () => {
  const id = { name: 'id', type: 'integer', primaryKey: true, description: '' }
  const tables = [{ name: 'animals', description: '', columns: [id], indexes: [] }]
  const plan = { version: 1, summary: '', assumptions: [], tables } as unknown as DatabaseDesign
  // A connection left from an earlier test would put its own dialect before that of the saved
  // design.
  useDatabaseConnectionStore.getState().disconnect()
  useDataModelDesignsStore.getState().save(designKey('shop', 'oracle'), plan, '')
  const { output } = await callTool('datamodel.reconcile')
  expect(output).toMatchObject({ dialect: 'oracle', layers: { modeled: { tables: [{ table: 'animals' }] } } })
  expect((await callTool('datamodel.deploymentScript')).output.sql).toContain('CREATE TABLE "animals"')
  // The design was saved for oracle only, so mysql goes back to the tables derived from the
  // schemas.
  expect((await callTool('datamodel.deploymentScript', { dialect: 'mysql' })).output.sql).toContain('`pets`')
  // The store outlives the test, and the next one expects mysql and the derived table.
  useDataModelDesignsStore.setState({ designs: {} })
})

test('the script for a new database fills no more tables than was asked', async () => {
  const script = (sampleRows?: unknown) => callTool('datamodel.deploymentScript', { sampleRows })
  expect((await script()).output).toMatchObject({ dialect: 'mysql', tableCount: 1, insertRowCount: 0 })
  expect((await script()).cards).toMatchObject([{ type: 'sql', sql: expect.stringMatching('CREATE TABLE') }])
  // The text "30" is read as a number and passes the argument check, so the limit of 20 rows comes
  // from the script builder.
  expect((await script('30')).output).toMatchObject({ insertRowCount: 20 })
  // A fraction is refused and not rounded, unlike the row limit of a query.
  expect((await script(2.5)).error).toBe('sampleRows must be an integer between 0 and 50.')
})
