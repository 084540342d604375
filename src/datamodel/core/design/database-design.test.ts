/*
 * Checks how a design text is read, completed or refused, and what becomes of its indexes when it
 * is turned into entities. Small builders make the JSON, so that a test spells out only what
 * matters to it. Refusals are compared by message, since the wording tells which rule was broken.
 */
import { expect, test } from 'vitest'
import { designToEntities, validateDatabaseDesign } from './database-design'

/**
 * The smallest key that is accepted: format and flags are left out and get filled in.
 */
const key = { name: 'id', type: 'integer', primaryKey: true, description: '' }
const table = (name: string, columns: object[], more: object = {}) => ({
  name,
  description: '',
  columns,
  ...more,
})
/**
 * A reference that is not null, which the surrogate key rule asks of the columns of a pair. It has
 * the type of `key`, so both end up as int64 and match.
 */
const to = (name: string, references: string, more: object = {}) => ({
  name,
  type: 'integer',
  references,
  nullable: false,
  description: '',
  ...more,
})
const design = (...tables: object[]) => JSON.stringify({ version: 1, summary: '', assumptions: [], tables })
const users = table('users', [key])

test('what may be left out is filled, also in a reply within a fence', () => {
  // 'date-time' given as a type is read as a string of that format.
  const at = { name: 'created_at', type: 'date-time', description: 'When' }
  const read = validateDatabaseDesign(`  \`\`\`json\n${design(table('users', [key, at]))}\n\`\`\` `)
  const filled = { unique: false, description: '' }
  expect(read.tables[0]).toEqual({
    name: 'users',
    description: '',
    columns: [
      { ...filled, name: 'id', type: 'integer', format: 'int64', primaryKey: true, nullable: false },
      {
        ...filled,
        name: 'created_at',
        type: 'string',
        format: 'date-time',
        primaryKey: false,
        nullable: true,
        description: 'When',
      },
    ],
    indexes: [],
  })
})

test('a table that joins others by its key gets a key of its own', () => {
  // One reference names the key as well, 'users.id', and the other only the table; both must come
  // out as 'users'.
  const links = table('order_items', [
    to('a', 'users.id', { primaryKey: true }),
    to('b', 'users', { primaryKey: true }),
  ])
  const read = validateDatabaseDesign(design(users, links))
  expect(
    read.tables[1]!.columns.map(({ name, primaryKey, references }) => [name, primaryKey, references]),
  ).toEqual([
    ['id', true, undefined],
    ['a', false, 'users'],
    ['b', false, 'users'],
  ])
  // The two former keys lose their flag, so this index is what still forbids a pair to occur
  // twice.
  expect(read.tables[1]!.indexes).toEqual([{ columns: ['a', 'b'], unique: true }])
  expect(read.assumptions).toEqual(['order_items: added surrogate key id; preserved unique pair (a, b).'])
})

test('the pair of a joining table stays unique, whatever other indexes say', () => {
  const keys = ['a', 'b'].map((name) => to(name, 'users', { primaryKey: true }))
  const indexesWith = (index: object) => {
    const links = table('links', [...keys, to('c', 'users')], { indexes: [index] })
    return validateDatabaseDesign(design(users, links)).tables[1]!.indexes
  }
  const pair = { columns: ['a', 'b'], unique: true }
  // The wider index allows (1, 2) twice with different values of `c`, and the loose one forbids
  // nothing, so the pair is added to both. The turned one covers the same two columns, and order
  // does not matter for uniqueness.
  const [wider, turned, loose] = [
    { columns: ['a', 'b', 'c'], unique: true },
    { columns: ['b', 'a'], unique: true },
    { columns: ['a', 'b'], unique: false },
  ]
  expect([wider!, turned!, loose!].map(indexesWith)).toEqual([[wider, pair], [turned], [loose, pair]])
})

// Some rows sit just past a limit, such as 31 indexes where 30 are allowed. 'Users' clashes with
// 'users' as a table name, yet does not find it as a reference. In the last row `u` points to `t`,
// so `t` gets no surrogate key and its two keys remain a fault.
test.each([
  ['{', /JSON/],
  [design(), /^Expected 1–100 tables\.$/],
  [design(users, table('Users', [key])), /^Invalid or duplicate table: Users$/],
  [design(table('t', [key, { ...key, name: 'Id' }])), /^t: invalid or duplicate column Id\.$/],
  [design(table('t', [{ ...key, format: 'int32' }])), /must use int64/],
  [design(table('t', [{ ...key, type: 'string', maxLength: 300 }])), /must be a bounded scalar/],
  [design(table('t', [{ ...key, type: 'date-time', format: 'date' }])), /^t\.id: unsupported type\.$/],
  [design(users, table('t', [key, to('a', 'Users')])), /^t\.a: unknown referenced table Users\.$/],
  [design(users, table('t', [key, to('a', 'users', { type: 'string' })])), /must match users\.id\.$/],
  [design(table('t', [key], { indexes: [{ columns: ['x'], unique: true }] })), /unknown columns/],
  [design(table('t', [key], { indexes: Array(31).fill(null) })), /^t: indexes array required\.$/],
  [
    design(
      users,
      table('t', [to('a', 'users', { primaryKey: true }), to('b', 'users', { primaryKey: true })]),
      table('u', [key, to('t', 't')]),
    ),
    /^t: exactly one primary key required/,
  ],
])('%s is refused', (text, message) => {
  expect(() => validateDatabaseDesign(text)).toThrow(message)
})

test('all faults are told at once, without those that only follow from others', () => {
  // '2nd' has a bad name, but its columns are read all the same. As its `id` fails, no missing
  // primary key is reported on top, and the bad type brings no complaints about key rules.
  const faulty = [
    table('2nd', [{ ...key, type: 'text', description: 7 }, to('a', 'nowhere')]),
    table('t', [key, to('b', '2nd', { nullable: 'no' })], { indexes: [{ columns: ['x'], unique: true }] }),
  ]
  // Faults from reading the tables come first, and those of references follow, as they are looked
  // up in a second pass.
  expect(() => validateDatabaseDesign(design(users, ...faulty))).toThrow(
    [
      ...['Invalid or duplicate table: 2nd', '2nd.id: unsupported type.', '2nd.id: description required.'],
      ...['t.b: explicit key, nullable and unique flags required.', 't: index references unknown columns.'],
      '2nd.a: unknown referenced table nowhere.',
    ].join('\n'),
  )
})

test('a design becomes tables without the indexes that they have anyway', () => {
  // The first goes because `id` is the key, the second because `owner` is a reference. The unique
  // one over `owner` says more than the reference does and stays, and the repeated pair is kept
  // once.
  const indexes = [
    { columns: ['id'], unique: true },
    { columns: ['owner'], unique: false },
    { columns: ['owner'], unique: true },
    { columns: ['owner', 'id'], unique: true },
    { columns: ['owner', 'id'], unique: true },
  ]
  const read = validateDatabaseDesign(design(users, table('pets', [key, to('owner', 'users')], { indexes })))
  const [, pets] = designToEntities(read)
  expect(pets).toMatchObject({
    id: 'design:pets',
    source: 'schema',
    columns: [{}, { refEntityId: 'design:users' }],
  })
  expect(pets!.compositeIndexes).toEqual([
    { columns: ['owner'], unique: true, reason: 'junction' },
    { columns: ['owner', 'id'], unique: true, reason: 'junction' },
  ])
})
