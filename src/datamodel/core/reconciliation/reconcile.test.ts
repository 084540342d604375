/*
 * Runs the whole reconciliation on small documents and hand-made live tables, and checks the
 * summary, the steps, the SQL and the questions that come out. A few helpers build schemas and
 * tables, so that a test states just what matters to it. Most cases concern matching, that is,
 * which live table or column stands for which part of the model, since the steps follow from that.
 * The last tests but two also cover the Markdown report and the Mermaid diagram made from the same
 * result.
 */
import mermaid from 'mermaid'
import { expect, test } from 'vitest'
import type { LiveTable } from '../live/live-table'
import { matchTables } from '../live/match-tables'
import { documents, largeDocument } from '../test/documents'
import { markdownReport } from './markdown-report'
import { mermaidErDiagram } from './mermaid-diagram'
import { reconcileDataModel } from './reconcile'

const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
const id = { type: 'integer', format: 'int64' }
/**
 * The body of a request or response that holds a list of the named schema.
 */
const use = (name: string) => ({
  content: { 'application/json': { schema: { type: 'array', items: ref(name) } } },
})

/**
 * Order refers to Customer, while the paths mention Order alone. This gives the tests a parent and
 * a child table, and an operation that reaches Customer only through Order.
 */
const doc = {
  info: { title: 'Shop', version: '2' },
  paths: {
    '/orders': {
      get: { responses: { 200: use('Order') } },
      post: { requestBody: use('Order'), responses: { 201: use('Order') } },
    },
  },
  components: {
    schemas: {
      Customer: { properties: { id, name: { type: 'string' } } },
      Order: { properties: { id, customer: ref('Customer'), note: { type: 'string' } } },
    },
  },
}
/**
 * A fixed clock at the epoch, so that the time in a report can be compared exactly.
 */
const now = () => new Date(0)

/**
 * Builds a live table from column names and types. The columns in keys form the primary key and
 * are the ones that cannot be null; a key that is not among the types adds no column. Without a
 * schema the table belongs to the default one.
 */
const table = (name: string, types: Record<string, string>, schema?: string, keys = ['id']): LiveTable => ({
  schema,
  name,
  columns: Object.entries(types).map(([column, dataType]) => ({
    name: column,
    dataType,
    nullable: !keys.includes(column),
    isPrimaryKey: keys.includes(column),
  })),
})

/**
 * Shortens a step to one line: kind, target, the numbers of the steps it waits for, and 'review'
 * if a person has to look. So 'create_table orders 1' is blocked by step 1.
 */
const stepsOf = (reconciliation: ReturnType<typeof reconcileDataModel>) =>
  reconciliation.migrationPlan.map(({ kind, target, blockedBy, requiresReview }) =>
    [kind, target, ...blockedBy, ...(requiresReview ? ['review'] : [])].join(' '),
  )

// The two cases are a bare pair that is its own key, and a pair beside an id and a time of
// creation. In both the table has to be seen as the link between films and actors.
test.each<[string, Record<string, string>, string[]]>([
  ['nothing else', {}, ['film_id', 'actor_id']],
  ['nothing else but when it was made', { id: 'bigint', created_at: 'timestamp' }, ['id']],
])('of two tables between films and actors the one counts that says %s', (_, more, keys) => {
  const schemas = {
    Actor: { properties: { id } },
    Film: { properties: { id, actors: { type: 'array', items: ref('Actor') } } },
  }
  const key = { id: 'bigint' }
  const pair = { film_id: 'bigint', actor_id: 'bigint' }
  // Both contracts and film_cast refer to a film and an actor, but contracts has a salary as well,
  // so it says more than that the two belong together.
  const liveTables = [
    table('actors', key),
    table('films', key),
    table('contracts', { ...key, ...pair, salary: 'int' }),
    table('film_cast', { ...more, ...pair }, undefined, keys),
  ]
  // Steps that alter film_cast are set aside, as the test is about which table is chosen. If
  // contracts were taken instead, film_cast would be the orphan; if neither were, a create step
  // would show up.
  const steps = stepsOf(reconcileDataModel({ doc: { ...doc, components: { schemas } }, liveTables }))
  expect(steps.filter((step) => !step.startsWith('alter_table film_cast'))).toEqual([
    'review_orphan_table contracts review',
  ])
})

test('without a database everything is to be created, parents first', () => {
  const report = reconcileDataModel({ doc, now })
  // The order refers to the customer, so customers is step 1 and orders waits for it.
  expect(stepsOf(report)).toEqual(['create_table customers', 'create_table orders 1'])
  expect(report.openQuestions.map(({ code }) => code)).toEqual(['no_live_database'])
  // Both operations count for customers too, although they name only Order, because Order refers
  // to Customer.
  expect(report.tables.map(({ impactedOperations }) => impactedOperations)).toEqual([
    ['GET /orders', 'POST /orders'],
    ['GET /orders', 'POST /orders'],
  ])
  expect(report.generatedAt).toBe('1970-01-01T00:00:00.000Z')
  expect(report.source).toEqual({
    spec: { title: 'Shop', version: '2', operationCount: 2 },
    database: { dialect: 'mysql', connected: false, tableCount: 0 },
  })
})

test('a live database is brought towards the model, and nothing of it is dropped', () => {
  // The column vip is unknown to the model and bigint(20) has a display width, yet customers
  // counts as matched. The table orders lacks note and so drifts, and audit has no entity.
  const liveTables = [
    table('customers', { id: 'bigint(20)', name: 'varchar(255)', vip: 'tinyint(1)' }),
    table('orders', { id: 'bigint', customer: 'bigint' }, 'sales'),
    table('audit', { id: 'int' }),
  ]
  const report = reconcileDataModel({ doc, liveTables })
  expect(report.summary).toMatchObject({
    matched: 1,
    drift: 1,
    missing: 0,
    extra: 1,
    unenforcedRelationships: 1,
  })
  // The three steps on orders and audit keep the order of the passes: the missing column, the
  // orphan, then the foreign key and the index on orders.
  expect(stepsOf(report)).toEqual([
    'alter_table orders review',
    'review_orphan_table audit review',
    'alter_table orders review',
    'alter_table orders review',
  ])
  // Four steps give three statements, as the step for the orphan has no SQL. The key and the index
  // are commented out, since existing rows could break the one and an unseen index could make the
  // other needless.
  expect(report.migrationPlan.flatMap(({ sql }) => sql)).toEqual([
    'ALTER TABLE `sales`.`orders` ADD COLUMN `note` VARCHAR(255) NULL',
    '-- REVIEW ONLY: validate existing rows before enforcing the relationship.\n-- ALTER TABLE `sales`.`orders` ADD FOREIGN KEY (`customer`) REFERENCES `customers` (`id`)',
    '-- REVIEW ONLY: verify existing indexes and duplicates.\n-- CREATE INDEX `idx_orders_customer` ON `sales`.`orders` (`customer`)',
  ])
  expect(report.openQuestions.map(({ code }) => code)).toEqual([
    'relationship_not_enforced',
    'table_not_in_model',
  ])
  // With customers alone, orders is created together with its foreign key, so there is no missing
  // constraint to ask about.
  const half = reconcileDataModel({ doc, liveTables: liveTables.slice(0, 1) })
  expect(half.openQuestions, 'a table that is still to come gets its keys').toEqual([])

  // The live key spells its column 'Customer' and names the table with its schema; it still has to
  // be found as the modeled relationship.
  const liveForeignKeys = [
    { table: 'sales.orders', column: 'Customer', refTable: 'customers', refColumn: 'id' },
  ]
  const enforced = reconcileDataModel({ doc, liveTables, liveForeignKeys })
  expect(enforced.relationships).toMatchObject([{ origin: 'both', enforced: true, confidence: 'high' }])
  // The step for the foreign key is gone. The one for the index stays, as no list of live indexes
  // was given that could show it to be needless.
  expect(stepsOf(enforced)).toHaveLength(3)
})

test('a key waits where a view has the name of its table', () => {
  const orders = table('orders', { id: 'bigint', customer: 'bigint', note: 'text' })
  // The table orders is live and customers is not. The only thing that changes between the two
  // calls is whether a view holds the name customers.
  const planWith = (liveViews: string[]) =>
    reconcileDataModel({ doc, liveTables: [orders], liveViews })
      .migrationPlan.flatMap(({ sql }) => sql)
      .join()
  // Without the view customers will be created, so the key can be proposed with the usual request
  // to check the rows.
  expect(planWith([])).not.toContain('takes no foreign key yet')
  expect(planWith(['customers'])).toContain('customers.id takes no foreign key yet')
})

test('a table that the user may not read is left out, and named', () => {
  const liveTables = [
    table('customers', { id: 'bigint', name: 'text' }),
    { name: 'orders', columns: [], isHidden: true as const },
    { name: 'secrets', columns: [], isHidden: true as const },
  ]
  // An empty list of indexes says that they were read and that there are none. A planned index
  // would then count as missing, so the empty plan also shows that nothing is proposed for the
  // hidden orders.
  const report = reconcileDataModel({ doc, liveTables, liveIndexes: [] })
  expect(report.tables.map(({ table }) => table)).toEqual(['customers'])
  expect(report.summary).toMatchObject({ missing: 0, matched: 1, extra: 0 })
  expect(report.migrationPlan).toEqual([])
  // The message names secrets too, which no schema describes: hidden tables are reported whether
  // or not the model has them, and they are not counted as extra.
  expect(report.openQuestions.map(({ message }) => message)).toEqual([
    'Left out of the comparison, as this user may not read them: orders, secrets',
  ])
})

test('names are written as the live database does', () => {
  // The live names differ from the model's in case and in underscores: ID for id, and firstName
  // for first_name. Only vip is really new.
  const liveTables = [table('CUSTOMERS', { ID: 'NUMBER(19)', firstName: 'VARCHAR2(255 CHAR)' })]
  const first_name = { type: 'string' }
  const customers = { properties: { id, first_name, vip: { type: 'boolean' } } }
  const schemas = { ...doc.components.schemas, Customer: customers }
  const { migrationPlan } = reconcileDataModel({
    doc: { components: { schemas } },
    liveTables,
    dialectId: 'oracle',
  })
  // The new table refers to the parent by its live names, "CUSTOMERS" and "ID", since quoted names
  // in Oracle have to agree in case. Its own names come from the model. The create step with its
  // index stands before the change to the live table.
  expect(migrationPlan.flatMap(({ sql }) => sql)).toEqual([
    expect.stringContaining('FOREIGN KEY ("customer") REFERENCES "CUSTOMERS" ("ID")'),
    'CREATE INDEX "idx_orders_customer" ON "orders" ("customer")',
    'ALTER TABLE "CUSTOMERS" ADD ("vip" NUMBER(1) NULL)',
  ])
})

test('names that others write in one word are the same', () => {
  // The model would write user_accounts, user_name and address1 with other word breaks than the
  // live table has. An empty plan means that table and columns were all found and that no type
  // drifts.
  const live = table('useraccounts', { id: 'bigint', username: 'varchar(255)', address_1: 'varchar(255)' })
  const text = { type: 'string' }
  const UserAccount = { properties: { id, userName: text, address1: text } }
  const { migrationPlan } = reconcileDataModel({
    doc: { components: { schemas: { UserAccount } } },
    liveTables: [live],
  })
  expect(migrationPlan).toEqual([])
})

test('of two live tables that fit an entity as well neither is taken for it', () => {
  // Both names come down to the same words, and neither is closer to the entity than the other.
  const twins = ['userAccount', 'USER_ACCOUNT'].map((name) => table(name, { id: 'bigint' }))
  const doc = { components: { schemas: { UserAccount: { properties: { id } } } } }
  const summaryWith = (liveTables: LiveTable[]) => reconcileDataModel({ doc, liveTables }).summary
  // With USER_ACCOUNT alone there is no doubt, and it is taken. With both, a guess could change
  // the wrong table, so the entity is missing and both tables are extra.
  expect(summaryWith(twins.slice(1))).toMatchObject({ matched: 1, missing: 0, extra: 0 })
  expect(summaryWith(twins)).toMatchObject({ matched: 0, missing: 1, extra: 2 })
})

test('a live table belongs to one entity: the other takes the one that is left, or is missing', () => {
  // A schema that states its table name, as opposed to one whose name is derived from the schema.
  const named = (name: string) => ({ 'x-table-name': name, properties: { id } })
  const derived = { properties: { id } }
  const statuses = (schemas: object, ...names: string[]) => {
    const liveTables = names.map((name) => table(name, { id: 'bigint' }))
    const { matched, missing, extra } = reconcileDataModel({
      doc: { components: { schemas } },
      liveTables,
    }).summary
    return { matched, missing, extra }
  }
  // The stated name takes userAccount. That leaves a single candidate for the derived one, so what
  // was undecided in the test above is now clear.
  expect(
    statuses({ Old: named('userAccount'), UserAccount: derived }, 'userAccount', 'USER_ACCOUNT'),
  ).toEqual({ matched: 2, missing: 0, extra: 0 })
  expect(
    statuses({ Old: named('useraccounts'), UserAccount: derived }, 'useraccounts', 'user_accounts'),
  ).toEqual({ matched: 2, missing: 0, extra: 0 })
  // Both schemas would fit the one live table, but it can stand for one of them alone, and the
  // other has to be created.
  expect(statuses({ UserAccount: derived, Useraccount: derived }, 'userAccount')).toEqual({
    matched: 1,
    missing: 1,
    extra: 0,
  })
  // Two tables are called users, one without a schema and one in west. The comparison is by
  // identity, as their names could not tell them apart.
  const [ours, namesake] = [undefined, 'west'].map((schema) => table('users', { id: 'bigint' }, schema))
  const user = { id: 'user', name: 'User', tableName: 'users' }
  expect(matchTables([user], [ours!, namesake!]).get('user'), 'not the one of another schema').toBe(ours)
})

test('a column whose type changes keeps its comment, and a default that the new type can have', () => {
  // Three changes of type: from a number to a text, from a time to a text, and from a whole number
  // to a decimal.
  const live = table('posts', { id: 'bigint', words: 'int(11)', seen: 'timestamp', stars: 'int(11)' })
  // MySQL's MODIFY COLUMN replaces the whole definition, so an attribute that is not written again
  // is lost. That is why the expected statements repeat the default and the comment.
  live.columns[1]!.attributes = "DEFAULT 0 COMMENT 'How long'"
  live.columns[2]!.attributes = 'DEFAULT current_timestamp() ON UPDATE current_timestamp()'
  live.columns[3]!.attributes = 'DEFAULT 5'
  const text = { type: 'string', maxLength: 40 }
  const Post = { properties: { id, words: text, seen: text, stars: { type: 'number' } } }
  const { migrationPlan } = reconcileDataModel({
    doc: { components: { schemas: { Post } } },
    liveTables: [live],
  })
  // Takes each statement from MODIFY to the end of its line. One without MODIFY would give
  // undefined and fail the comparison, so this also shows that nothing else is planned.
  const changes = migrationPlan.flatMap(({ sql }) => sql).map((text) => /MODIFY.*/.exec(text)?.[0])
  // The text can keep 0 as its default and the decimal can keep 5. The current time is no default
  // for a VARCHAR, so it goes, together with its ON UPDATE.
  expect(changes).toEqual([
    "MODIFY COLUMN `words` VARCHAR(40) NULL DEFAULT 0 COMMENT 'How long'",
    'MODIFY COLUMN `seen` VARCHAR(40) NULL',
    'MODIFY COLUMN `stars` DECIMAL(18,4) NULL DEFAULT 5',
  ])
})

test('a new column can point to a new table whose texts are sorted otherwise', () => {
  const collation = 'CHARACTER SET utf8mb4 COLLATE utf8mb4_bin'
  // MySQL asks that both ends of a foreign key over texts have the same character set and
  // collation. The new column therefore has to name the collation that the new table words will
  // have, not rely on that of posts.
  const live = { ...table('posts', { id: 'bigint' }), otherCollation: collation }
  const schemas = {
    Post: { properties: { id, word: ref('Word') } },
    Word: { properties: { id: { type: 'string' } } },
  }
  const { migrationPlan } = reconcileDataModel({ doc: { components: { schemas } }, liveTables: [live] })
  expect(migrationPlan.flatMap(({ sql }) => sql)).toContain(
    `ALTER TABLE \`posts\` ADD COLUMN \`word\` VARCHAR(255) ${collation} NULL`,
  )
})

test('a table keeps the key that it has, whatever the schema calls it', () => {
  const text = { type: 'string' }
  // The four parents differ in how their schema and their live key relate: another name, another
  // case, no key in the schema at all, and a live key of two columns.
  const schemas = {
    Customer: { properties: { id, name: text } },
    Country: { properties: { isoCode: { ...text, maxLength: 2 }, name: text } },
    Currency: { properties: { name: text } },
    Seat: { properties: { row: text } },
    Order: {
      properties: {
        customer: ref('Customer'),
        country: ref('Country'),
        currency: ref('Currency'),
        seat: ref('Seat'),
      },
    },
  }
  // None of these differences may count as drift: proposing a new id beside customer_id, for
  // example, would change a table that already has its key.
  const liveTables = [
    table('customers', { customer_id: 'int', name: 'varchar(255)' }, undefined, ['customer_id']),
    table('countries', { IsoCode: 'char(2)', name: 'varchar(255)' }, undefined, ['IsoCode']),
    table('currencies', { code: 'char(3)', name: 'varchar(255)' }, undefined, ['code']),
    table('seats', { row: 'varchar(255)', number: 'int' }, undefined, ['row', 'number']),
  ]
  const report = reconcileDataModel({ doc: { components: { schemas } }, liveTables })
  expect(report.tables.map(({ table, status }) => `${table} ${status}`)).toEqual([
    'countries matched',
    'currencies matched',
    'customers matched',
    'orders missing',
    'seats matched',
  ])
  // The create statement of orders, the fourth table of the list above. The pattern stops at the
  // end of a line, so each reference gives one match.
  const references = report.tables[3]!.proposedSql.createStatements[0]!.match(/REFERENCES .*\)/g)
  // There are three references for four parents: seats has the key (row, number), and one column
  // cannot refer to both.
  expect(references).toEqual([
    'REFERENCES `customers` (`customer_id`)',
    'REFERENCES `countries` (`IsoCode`)',
    'REFERENCES `currencies` (`code`)',
  ])
})

test('an old database has its own names for the same tables and columns', () => {
  const number = { type: 'integer' }
  const listOf = (name: string) => ({ type: 'array', items: ref(name) })
  // The model knows seven schemas and, through the trainings of a nurse, one link table. Bill
  // lists its items, so the reference to it belongs in the table of the items.
  const schemas = {
    Patient: { properties: { patNr: { ...number, 'x-primary-key': true } } },
    Visit: { properties: { id, patient: ref('Patient') } },
    Stay: { properties: { id, patient: ref('Patient') } },
    Nurse: { properties: { id, trainings: listOf('Training') } },
    Training: { properties: { id } },
    Bill: { properties: { id, items: listOf('BillItem') } },
    BillItem: { properties: { id } },
  }
  // The reference to a patient is called patient_nr in one table and pat_nr in the other: once
  // after the property and the key, once after the key alone. The link table has its two words in
  // another order than the model may choose.
  const liveTables = [
    table('PATIENT', { PAT_NR: 'int' }, undefined, ['PAT_NR']),
    table('visits', { id: 'bigint', patient_nr: 'int' }),
    table('stays', { id: 'bigint', pat_nr: 'int' }),
    table('nurses', { id: 'bigint' }),
    table('trainings', { id: 'bigint' }),
    table('training_nurse', { nurse_id: 'bigint', training_id: 'bigint' }, undefined, [
      'nurse_id',
      'training_id',
    ]),
    table('bills', { id: 'bigint' }),
    table('bill_items', { id: 'bigint', bill_id: 'bigint' }),
  ]
  const liveForeignKeys = [{ table: 'bill_items', column: 'bill_id', refTable: 'bills', refColumn: 'id' }]
  const report = reconcileDataModel({ doc: { components: { schemas } }, liveTables, liveForeignKeys })
  // Eight tables matched are the seven schemas and the link table, and they use up all eight live
  // tables.
  expect(report.summary).toMatchObject({ matched: 8, extra: 0 })
})

test('a column of the live database stands for one reference, and indexes go by its names', () => {
  const schemas = {
    User: { properties: { id } },
    Team: { properties: { id } },
    Membership: { properties: { user: ref('User'), team: ref('Team') } },
    Visit: { properties: { id, membership: ref('Membership') } },
    Order: { properties: { id, billTo: ref('Address'), shipTo: ref('Address') } },
    Shop: { properties: { id, seat: ref('Address') } },
    Address: { properties: { id } },
  }
  const number = 'bigint'
  // Columns besides id for each table. The names ending in _no do not follow from the model, so
  // only the foreign keys below show what they refer to, while membership_id can be found by its
  // name.
  const names = {
    users: {},
    teams: {},
    addresses: {},
    memberships: { user_no: number, team_no: number },
    visits: { membership_id: number },
    orders: { address_no: number },
    shops: { address_no: number },
  }
  const liveTables = Object.entries(names).map(([name, columns]) => table(name, { id: number, ...columns }))
  const keyTo = (table: string, column: string, refTable: string) => ({
    table,
    column,
    refTable,
    refColumn: 'id',
  })
  // Both orders and shops have one column that points to addresses. A shop has one reference to an
  // address, so the column is clear; an order has two, billTo and shipTo.
  const liveForeignKeys = [
    keyTo('memberships', 'user_no', 'users'),
    keyTo('memberships', 'team_no', 'teams'),
    keyTo('orders', 'address_no', 'addresses'),
    keyTo('shops', 'address_no', 'addresses'),
  ]
  const report = reconcileDataModel({
    doc: { components: { schemas } },
    liveTables,
    liveForeignKeys,
    liveIndexes: [],
  })
  const missing = report.tables.flatMap(({ table, diffs }) =>
    diffs.flatMap((diff) => (diff.kind === 'missing_column' ? `${table}.${diff.column}` : [])),
  )
  // Nobody can tell which of both addresses the one column holds.
  expect(missing).toEqual(['orders.bill_to', 'orders.ship_to'])
  // The pair of user and team gets its unique index under the live names user_no and team_no. With
  // the model's names the statement would fail, as the table has no such columns.
  const unique = report.migrationPlan.flatMap(({ sql }) => sql).filter((line) => line.includes('UNIQUE'))
  expect(unique).toEqual([expect.stringContaining('ON `memberships` (`user_no`, `team_no`)')])
})

test('the areas of a large application begin their tables with words of their own', () => {
  const names =
    'sales_order sales_coupon sales_cart sales_bill sales_refund crm_customer crm_tag crm_note crm_call'
  const tablesOf = (names: string) => names.split(' ').map((name) => table(name, { id: 'bigint' }))
  // Gives how many of the two entities, Order and Customer, find no live table under the prefixed
  // names.
  const missing = (names: string) =>
    reconcileDataModel({
      doc: { components: { schemas: { Order: { properties: { id } }, Customer: { properties: { id } } } } },
      liveTables: tablesOf(names),
    }).summary.missing
  // Five tables begin with sales and now five with crm, so both words are taken as prefixes:
  // sales_order stands for Order and crm_customer for Customer. With log_entry as the tenth table
  // instead, neither is matched.
  expect(missing(`${names} crm_task`)).toBe(0)
  // Two of a kind are no area.
  expect(missing(`${names} log_entry`)).toBe(2)
})

test('a text can point to a key only in the order of its letters, and to none of two columns', () => {
  const key = { type: 'string', 'x-primary-key': true }
  const schemas = {
    Word: { properties: { id: key } },
    Seat: { properties: { row: key, place: key } },
    Note: { properties: { id, word: ref('Word'), seat: ref('Seat') } },
  }
  const text = (name: string, collation: string, isPrimaryKey = false) => ({
    name,
    dataType: 'varchar(255)',
    nullable: !isPrimaryKey,
    isPrimaryKey,
    isReferable: true,
    collation: `COLLATE ${collation}`,
  })
  // The key of words and the column that points to it have different collations. The key of seats
  // has two columns, so a reference to it cannot be enforced whatever the collation.
  const liveTables = [
    { name: 'words', columns: [text('id', 'general', true)] },
    { name: 'seats', columns: [text('row', 'general', true), text('place', 'general', true)] },
    { name: 'notes', columns: [text('word', 'unicode'), text('seat', 'unicode')] },
  ]
  const { migrationPlan } = reconcileDataModel({
    doc: { components: { schemas } },
    liveTables,
    liveIndexes: [],
  })
  // Leaves out statements that have nothing to do with the keys, such as the one for the id that
  // notes lacks.
  const statements = migrationPlan.flatMap(({ sql }) => sql).filter((sql) => /MODIFY|FOREIGN/.test(sql))
  // Each of these is a review text of two lines, the reason and then the statement, so the second
  // line is taken. The column is changed before the key is added, as MySQL would refuse the key
  // otherwise. Nothing appears for seat.
  expect(statements.map((sql) => sql.split('\n')[1])).toEqual([
    '-- ALTER TABLE `notes` MODIFY COLUMN `word` VARCHAR(255) COLLATE general NULL',
    '-- ALTER TABLE `notes` ADD FOREIGN KEY (`word`) REFERENCES `words` (`id`)',
  ])
})

test('questions name what the user knows, and a database that is connected is not missing', () => {
  // One document raises several questions: Nothing has no properties and gives no table for home
  // to refer to, the roles of a user need a link table, and a visit holds a pair that might
  // repeat.
  const schemas = {
    User: { properties: { id, roles: { type: 'array', items: ref('Role') }, home: ref('Nothing') } },
    Role: { properties: { id } },
    Nothing: { type: 'object' },
    Visit: { properties: { id, user: ref('User'), role: ref('Role') } },
  }
  const ask = (database?: object) =>
    reconcileDataModel({ doc: { components: { schemas } }, database }).openQuestions
  expect(ask()[0]!.code).toBe('no_live_database')
  // A database is described, but no live tables are passed, so it counts as connected and not
  // read.
  const questions = ask({ name: 'Shop', host: 'db' })
  expect(questions.map(({ code, table }) => [code, table])).toEqual([
    ['live_database_not_compared', undefined],
    ['cyclic_foreign_key_skipped', undefined],
    ['pair_may_repeat', 'visits'],
    ['junction_table_inferred', 'roles_users'],
  ])
  // Internal tags such as schema:User#roles must not reach the reader, who knows the property as
  // User.roles.
  expect(JSON.stringify(questions)).not.toMatch(/schema:|junction:|->/)
  // One that the document describes, beyond those that are compared, is no stranger.
  const leftOut = [{ id: 'schema:Log', name: 'Log', tableName: 'logs' }]
  // Both tables are without an entity, but logs belongs to a schema that was left out on purpose.
  // Only audit is a true orphan.
  const liveTables = ['logs', 'audit'].map((name) => table(name, { id: 'bigint' }))
  const { orphanTables } = reconcileDataModel({ doc: {}, entities: [], leftOut, liveTables })
  expect(orphanTables.map((orphan) => orphan.table)).toEqual(['audit'])
})

test('the report reads like one', () => {
  // The empty info gives the report its fallback title.
  const report = markdownReport(reconcileDataModel({ doc: { ...doc, info: {} }, now }))
  // Takes headings of the first and second level; those of single steps have three signs and are
  // left out. There are no sections for drifted or orphaned tables, as no database was given.
  const headings = report.split('\n').filter((line) => /^##? /.test(line))
  expect(headings).toEqual([
    '# Data Model Reconciliation — Untitled API',
    '## Summary',
    '## Entity-relationship overview',
    '## New tables (missing from the database)',
    '## Migration plan',
    '## Open questions',
    '## Safeguards',
  ])
  expect(report).toContain(
    '### Step 2 — create_table · `orders`\n\nCreate table orders (modeled as Order). · blocked by step(s) 1\n\n```sql',
  )
})

test('the diagram shows forty tables of twenty columns, and says what it leaves out', () => {
  // Both numbers lie five above their limits, 25 columns against 20 and 45 tables against 40, so
  // each omission reads 5.
  const columns = Object.fromEntries(
    Array.from({ length: 25 }, (_, index) => [`c${index}`, { type: 'string' }]),
  )
  const schemas = Object.fromEntries(
    Array.from({ length: 45 }, (_, index) => [`T${index}`, { properties: columns }]),
  )
  const lines = mermaidErDiagram(reconcileDataModel({ doc: { components: { schemas } } })).split('\n')
  expect(lines.filter((line) => line.endsWith('{'))).toHaveLength(40)
  // Two lines stand before c0, so c18 is at index 20. The slice shows the last two columns, the
  // note on the other five and the end of the first table.
  expect(lines.slice(20, 24)).toEqual([
    '    varchar c18',
    '    varchar c19',
    '    %% 5 more columns omitted',
    '  }',
  ])
  expect(lines.at(-1)).toBe('  %% 5 tables omitted; see reconciliation.json for the full graph')
})

test('the parser of Mermaid accepts the diagram of every document', async () => {
  // Failures are gathered by document rather than thrown, so one run shows every document whose
  // diagram does not parse, with the parser's message.
  const failures: Record<string, string> = {}
  for (const [name, document] of [...documents(), ['large', largeDocument()] as const]) {
    const text = mermaidErDiagram(reconcileDataModel({ doc: document }))
    await mermaid.parse(text).catch((error) => {
      failures[name] = error.message
    })
  }
  expect(failures).toEqual({})
})

test('an index that is unique over two columns makes neither of them unique', () => {
  const note = { type: 'string', 'x-unique': true }
  const schemas = { Customer: doc.components.schemas.Customer, Order: { properties: { id, note } } }
  const live = [
    table('customers', { id: 'bigint', name: 'text' }),
    table('orders', { id: 'bigint', note: 'text' }),
  ]
  // Counts the unique indexes still proposed when orders has the given live index. Proposals are
  // commented out for review, so the text is searched for within the line.
  const uniqueIndexes = (columns: string[], unique = true) => {
    const liveIndexes = [{ table: 'orders', columns, unique }]
    const { migrationPlan } = reconcileDataModel({
      doc: { ...doc, components: { schemas } },
      liveTables: live,
      liveIndexes,
    })
    return migrationPlan.flatMap(({ sql }) => sql).filter((line) => line.includes('CREATE UNIQUE INDEX'))
      .length
  }
  // An index over (note, id) allows the same note with two ids, so the one on note is still
  // needed. One on note alone does the job.
  expect([uniqueIndexes(['note', 'id']), uniqueIndexes(['note'])]).toEqual([1, 0])
  expect(uniqueIndexes(['note'], false), 'one that lets values repeat').toBe(1)
})

test('a reference that is part of a longer foreign key needs no index of its own', () => {
  const liveTables = [
    table('customers', { id: 'bigint', name: 'text' }),
    table('orders', { id: 'bigint', customer: 'bigint', note: 'text' }),
  ]
  // The column customer stands second here, so this index cannot serve a search by customer alone.
  const liveIndexes = [{ table: 'orders', columns: ['note', 'customer'], unique: false }]
  const indexes = (
    liveForeignKeys: { table: string; column: string; refTable: string; refColumn: string }[],
  ) =>
    reconcileDataModel({ doc, liveTables, liveIndexes, liveForeignKeys })
      .migrationPlan.flatMap(({ sql }) => sql)
      .filter((line) => line.includes('CREATE INDEX')).length
  const key = { table: 'orders', column: 'customer', refTable: 'customers', refColumn: 'id' }
  // Without a live foreign key the index on customer is proposed. With one, MySQL must already
  // have an index for the key, and the listed one fits a key over note and customer together, so
  // nothing is proposed.
  expect([indexes([]), indexes([key])]).toEqual([1, 0])
})
