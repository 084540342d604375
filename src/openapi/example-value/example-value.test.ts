/*
 * Schemas and values go through `exampleMaker`, and whole results are compared. The first table
 * mends a given value with `fitted`. The tables after it use `valueFor`, which drafts a value and
 * then fits it, so their expectations depend on both steps. Later tests enter by `bodyOf` and
 * `exampleOf`, where a documented example comes before one made from the schema. Circular, wide
 * and huge schemas are there to show that the work ends, and what is left when it is cut short.
 */
import { describe, expect, test } from 'vitest'
import { processorTime } from '../../base/test/processor-time'
import { parseSpecCached } from '../parse-spec'
import { exampleMaker } from './example-maker'

const object = (properties: object, more = {}) => ({ type: 'object', properties, ...more })

// The third column is the schema, the fourth what the value becomes. With the pattern `^(a+)+$b`
// no text can match, as a letter would have to follow the end, and trying all ways to split fifty
// letters grows exponentially; the value is expected back as it came.
test.each([
  ['what fits stays', { a: 1, b: 'x' }, object({ a: { type: 'integer' } }), { a: 1, b: 'x' }],
  [
    'a missing member is added, an unwanted one taken away',
    { a: 1, b: 2 },
    object(
      { a: {}, c: { type: 'string', format: 'email' } },
      { required: ['c'], additionalProperties: false },
    ),
    { a: 1, c: 'user@example.com' },
  ],
  ['a text that should be a number', '5', { type: 'number', exclusiveMinimum: 3 }, 5],
  ['limits of 3.0', 1, { type: 'integer', minimum: 10, exclusiveMinimum: true, multipleOf: 5 }, 15],
  ['a choice of the wrong type', '', { type: 'number', enum: ['', 0, 1] }, 0],
  ['null where it is allowed', null, { type: 'string', nullable: true }, null],
  ['a pattern', 'lo', { type: 'string', pattern: '^v\\d$' }, expect.stringMatching(/^v\d$/)],
  [
    'a pattern and a length',
    'lo',
    { type: 'string', pattern: '^[0-9]+$', minLength: 16, maxLength: 16 },
    expect.stringMatching(/^\d{16}$/),
  ],
  ['a pattern that would take for ever', 'a'.repeat(50), { pattern: '^(a+)+$b' }, 'a'.repeat(50)],
  ['too few and equal items', [1, 1], { items: { type: 'integer' }, minItems: 1, uniqueItems: true }, [1]],
  [
    'alternatives that overlap',
    { a: 'x', b: 'x' },
    {
      oneOf: [
        object({ a: { type: 'string' } }, { required: ['a'] }),
        object({ b: { type: 'string' } }, { required: ['b'] }),
      ],
    },
    { a: 'x' },
  ],
  [
    'one of several members',
    {},
    object(
      { a: { type: 'string' }, b: { type: 'integer' } },
      { anyOf: [{ required: ['a'] }, { required: ['b'] }] },
    ),
    { a: 'Example a' },
  ],
  [
    'as many items as are wanted, each another',
    null,
    {
      type: 'array',
      items: object({ id: { type: 'string', format: 'uuid' } }),
      minItems: 3,
      uniqueItems: true,
    },
    [
      { id: '3fa85f64-5717-4562-b3fc-2c963f66afa6' },
      { id: expect.stringMatching(/^3fa85f64-/) },
      { id: expect.stringMatching(/^3fa85f64-/) },
    ],
  ],
  ['what holds itself ends early', { next: null, all: [null] }, { $ref: '#/node' }, { all: [] }],
  [
    'what must hold itself ends where it can',
    {},
    { $ref: '#/tree' },
    { left: { left: { left: { leaf: true } } } },
  ],
  ['what has no end is short', {}, { $ref: '#/endless' }, { next: { next: {} } }],
])('%s', (_, value, schema, expected) => {
  // The reference stands in its own target twice, once as an optional member and once as the items
  // of a list. Both can be left out or left empty, so `{ all: [] }` is a valid end.
  const node = { $ref: '#/node' }
  // These differ in how they can end. `tree` requires `left`, but the second alternative, a leaf,
  // closes it. `endless` requires `next` at every level, so no finite value is valid, and the
  // expected result stops with a `{}` that lacks its member.
  const document = {
    node: object({ next: node, all: { type: 'array', items: node } }),
    tree: object(
      { left: { oneOf: [{ $ref: '#/tree' }, object({ leaf: { const: true } }, { required: ['leaf'] })] } },
      { required: ['left'] },
    ),
    endless: object({ next: { $ref: '#/endless' } }, { required: ['next'] }),
  }
  // Only the rows with a `$ref` look anything up in the document; for the others it makes no
  // difference.
  const fitted = exampleMaker(document).fitted(value, schema)
  expect(fitted).toEqual(expected)
  // The patterns expected for the generated ids would also match three equal ones, so that the
  // items differ is checked here. It holds for every row that gives a list, not only those with
  // `uniqueItems`.
  if (Array.isArray(fitted))
    expect(new Set(fitted.map((item) => JSON.stringify(item))).size).toBe(fitted.length)
})

/**
 * The names with `/`, `<` and `>` need escapes in a reference: `~1` for the slash, percent signs
 * for the brackets. `Pet` names no `type`, so null is valid for its `parent`, while `node` above
 * is typed as an object and loses its null.
 */
const schemas = {
  'List<Pet>': { type: 'array', items: { $ref: '#/schemas/Pet' } },
  'a/b': { type: 'boolean' },
  Pet: {
    properties: {
      id: { type: 'integer', readOnly: true },
      name: { type: 'string' },
      parent: { $ref: '#/schemas/Pet' },
    },
  },
}
/**
 * Without the flag no side is given, so members marked `readOnly` or `writeOnly` all stay, such as
 * the `id` of a pet.
 */
const example = (schema: unknown, inRequestBody?: boolean) =>
  exampleMaker({ schemas }).valueFor(schema, inRequestBody ? { side: 'request' } : {})

// Texts too short are repeated after a space: "Example text " has 13 characters, and "Exa" makes
// 16. With both `oneOf` and `anyOf`, the draft follows `oneOf`. The last row uses one schema for
// two neighbours: `draftValue` forgets a schema once its value is done, so only a schema nested in
// itself counts as a circle.
test.each([
  [{ type: 'string' }, 'Example text'],
  [{ type: 'string', minLength: 16 }, 'Example text Exa'],
  [{ type: 'string', maxLength: 1 }, 'E'],
  [{ type: 'string', pattern: '^[a-z]+$' }, 'exampletext'],
  [{ type: 'string', pattern: '^[0-9]{4}$' }, '1234'],
  [{ type: 'string', pattern: '(' }, 'Example text'],
  [{ type: 'string', format: 'date' }, '2025-01-01'],
  [{ anyOf: [{ type: 'null' }, { type: 'string', format: 'date' }] }, '2025-01-01'],
  [{ type: 'string', contentEncoding: 'base64', contentMediaType: 'image/png' }, 'SGVsbG8='],
  [{ type: 'string', format: 'email' }, 'user@example.com'],
  [{ type: 'string', description: 'The breed, such as "Labrador".' }, 'Labrador'],
  [{ type: 'string', description: 'A region, e.g. eu-west-1.' }, 'eu-west-1'],
  [{ type: 'integer', minimum: 1.5, multipleOf: 5 }, 5],
  [{ type: 'number', minimum: 1.5 }, 1.5],
  [{ type: ['null', 'integer'] }, 0],
  [{ type: ['null'] }, null],
  [{ type: 'array', items: { type: 'integer' }, minItems: 3 }, [0, 0, 0]],
  [{ type: 'array', items: { type: 'string' }, maxItems: 0 }, []],
  [{ type: 'array' }, []],
  // Nobody has to name a type.
  [{ items: { minimum: 3 } }, [3]],
  [{ minLength: 16 }, 'Example text Exa'],
  [{ prefixItems: [{ const: 1 }, { enum: ['x'] }] }, [1, 'x']],
  [{ anyOf: [{ default: 'b' }], oneOf: [{ examples: ['a'] }] }, 'a'],
  [{ additionalProperties: true }, { additionalProp: {} }],
  [{ patternProperties: { '^x-': { type: 'boolean' } } }, { 'x-': true }],
  [
    { properties: { a: { type: 'boolean' } }, oneOf: [{ properties: { b: { const: 1 } } }] },
    { a: true, b: 1 },
  ],
  [{ $ref: '#/schemas/a~1b' }, true],
  [{ $ref: '#/schemas/List%3CPet%3E' }, [{ id: 0, name: 'Luna', parent: null }]],
  [{ $ref: '#/schemas/List<Pet>' }, [{ id: 0, name: 'Luna', parent: null }]],
  [{ properties: { a: { $ref: '#/schemas/a~1b' }, b: { $ref: '#/schemas/a~1b' } } }, { a: true, b: true }],
])('%j gives %j', (schema, value) => {
  expect(example(schema)).toEqual(value)
})

test.each([
  ['ownerEmail', {}, 'user@example.com'],
  ['created_at', {}, '2025-01-01T00:00:00Z'],
  ['comments', { type: 'array', items: { type: 'string' } }, ['Thank you, that works.']],
  ['currency', { maxLength: 3 }, 'EUR'],
  ['country', { pattern: '^[A-Z]{2}$' }, 'DE'],
  ['order-id', {}, 'order-1'],
  ['größe', {}, 'Example größe'],
  ['isbn', {}, '9780306406157'],
])('the text of %s with %j is %j', (name, schema, value) => {
  // The row is spread last, so `comments` turns the string type into an array. Its items are then
  // made under the name of the list, which is how they get a fitting text.
  expect(exampleMaker({}).valueFor({ type: 'string', ...schema }, { name })).toEqual(value)
})

test.each([
  ['publishedYear', 'integer', 2025],
  ['page_size', 'integer', 20],
  ['price', 'number', 10],
  ['id', 'integer', 0],
])('the number of %s, %s, is %j', (name, type, value) => {
  expect(exampleMaker({}).valueFor({ type }, { name })).toBe(value)
  // A number suggested by the name still gives way to the schema. For `publishedYear`, 2025 is too
  // large and there is no lower limit to start from, so the upper limit, 5, is taken.
  expect(exampleMaker({}).valueFor({ type, maximum: 5 }, { name })).toBeLessThanOrEqual(5)
})

test('a request body leaves out what only the server writes', () => {
  // `id` is read-only and goes; `parent` leads back to the pet being made and so becomes null.
  expect(example({ $ref: '#/schemas/Pet' }, true)).toEqual({ name: 'Luna', parent: null })
})

test('an answer shows no password that its server keeps to itself, whatever its author has written', () => {
  // The method can be taken off its object because it calls its siblings through `maker` and not
  // through `this`.
  const { bodyOf } = exampleMaker({})
  const user = object({
    id: { type: 'integer', readOnly: true },
    password: { type: 'string', writeOnly: true },
  })
  // The first media has its value drafted, where hidden members are skipped from the start. The
  // second brings its own example, so there only the fitting can remove the password. One maker
  // serves both sides, which works because its fitters are kept apart by the use they are for.
  for (const media of [{ schema: user }, { schema: user, example: { id: 0, password: 'hunter2' } }]) {
    expect(bodyOf(media, 'application/json', 'answer')).toEqual({ id: 0 })
    expect(bodyOf(media, 'application/json', 'request')).toEqual({ password: expect.any(String) })
  }
})

test('an example without quotes is the text that its author has written', () => {
  const text = `
schema:
  type: object
  properties:
    id: { type: string, readOnly: true }
    phone: { type: string }
    postcode: { type: string }
    account: { type: string }
    from: { type: string }
    to: { type: string }
    sum: { type: integer }
example: { id: x, phone: 9876543210, sum: 12, account: 12345678901234567890,
  postcode: 01234, from: 22345678901234567891, to: 22345678901234567892 }`
  // The parsed text is both the whole document and the media object, with `schema` and `example`
  // at its top. The maker needs the document to turn a number back into the text that was written.
  const document = parseSpecCached(text) as object
  const body = exampleMaker(document).bodyOf(document, 'application/json', 'request')
  // At this size neighbouring doubles lie 4096 apart, so `from` and `to` are read as the same
  // number and their last digits are lost.
  const rounded = String(Number('22345678901234567891'))
  expect(body).toEqual({
    // Of two that read the same, none gets the digits of the other.
    from: rounded,
    to: rounded,
    phone: '9876543210',
    postcode: '01234',
    account: '12345678901234567890',
    sum: 12,
  })
})

test('"allOf" joins its members, and what stands beside them', () => {
  const a = { type: 'object', properties: { a: { type: 'string' }, b: { const: 1 } } }
  const b = { properties: { d: { type: 'boolean' } } }
  // `toEqual` does not compare the order of members, so this says nothing about where `c` stands.
  expect(example({ allOf: [a, b], properties: { c: { const: 2 } } })).toEqual({
    a: 'Example a',
    b: 1,
    c: 2,
    d: true,
  })
})

describe('what tells kinds apart says which one stands there', () => {
  const schema = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const text = { type: 'string' }
  const kind = (name: string) => object({ kind: text, [name]: { type: 'boolean' } })
  // An heir does not repeat `kind`; it gets that member only by way of `Base`.
  const heir = (name: string) => ({ allOf: [schema('Base'), object({ [name]: { type: 'boolean' } })] })
  const discriminator = { propertyName: 'kind' }
  // One target is a reference, the other a bare schema name, and both forms must be understood.
  // With a mapping its key becomes the value, so `Dog` gives "dog"; without one the schema's own
  // name does.
  const mapping = { cat: '#/components/schemas/Cat', dog: 'Dog' }
  const Base = object({ kind: text }, { required: ['kind'] })
  const either = [schema('Cat'), schema('Dog')]

  // In the last row `Base` lists its heirs while each heir builds on `Base`, a circle that must
  // still give one complete cat.
  test.each<[string, object, object, unknown]>([
    [
      'by the names of the schemas',
      { Cat: kind('purrs'), Dog: kind('barks') },
      { oneOf: either, discriminator },
      { kind: 'Cat', purrs: true },
    ],
    [
      'by other names',
      { Cat: kind('purrs'), Dog: kind('barks') },
      { anyOf: either, discriminator: { ...discriminator, mapping } },
      { kind: 'cat', purrs: true },
    ],
    [
      'for one that builds on a common base',
      {
        Base: { ...Base, discriminator: { ...discriminator, mapping } },
        Cat: heir('purrs'),
        Dog: heir('barks'),
      },
      schema('Dog'),
      { kind: 'dog', barks: true },
    ],
    [
      'for the base itself, which is one of its heirs',
      { Base: { ...Base, discriminator }, Cat: heir('purrs'), Dog: heir('barks') },
      schema('Base'),
      { kind: 'Cat', purrs: true },
    ],
    [
      'where base and heirs name each other',
      { Base: { ...Base, oneOf: either, discriminator }, Cat: heir('purrs'), Dog: heir('barks') },
      { type: 'array', items: schema('Base') },
      [{ kind: 'Cat', purrs: true }],
    ],
  ])('%s', (_, schemas, wanted, value) => {
    expect(exampleMaker({ components: { schemas } }).valueFor(wanted)).toEqual(value)
  })

  test('an example of another kind stays what it is', () => {
    const schemas = { Cat: kind('purrs'), Dog: kind('barks') }
    const dog = { kind: 'Dog', barks: false }
    const schema = { oneOf: either, discriminator }
    // By their members alone both kinds would accept this dog, since further members are allowed
    // and `kind` is any text. `toBe` demands the very same object, not a mended copy.
    expect(exampleMaker({ components: { schemas } }).fitted(dog, schema)).toBe(dog)
  })
})

test('a schema that grows without end gives an answer at once', () => {
  const members = Array.from({ length: 20 }, (_, index) => [`p${index}`, { $ref: `#/schemas/s${index}` }])
  // Each schema refers to the 19 others but not to itself, so the number of paths multiplies with
  // every level before a circle closes.
  const each = (index: number) => ({
    properties: Object.fromEntries(members.filter((_, other) => other !== index)),
  })
  const wide = Object.fromEntries(members.map(([,], index) => [`s${index}`, each(index)]))
  const itself = { $ref: '#/schemas/itself' }
  const twice = { itself: { allOf: [itself, { ...itself }] } }
  const answer = () => {
    // Even two levels below the top need 1 + 19 + 342 schemas, more than the 150 of a repeated
    // pass, so the last draft is cut short too.
    exampleMaker({ schemas: wide }).valueFor(wide.s0)
    // An `allOf` that leads only back to itself has nothing left to join, and that gives null.
    expect(exampleMaker({ schemas: twice }).valueFor(itself)).toBeNull()
    // The draft of the list stops when the count of schemas is used up, so only the presence of a
    // list is asked for.
    expect(example({ type: 'array', minItems: 1e12, items: {} })).toHaveProperty('length')
    // The nested repeats of this pattern can backtrack exponentially on a long text without its
    // "!". The exact length pins where such a text is capped.
    expect(example({ type: 'string', minLength: 1e12, pattern: '^(\\w+\\s?)*!$' })).toHaveProperty(
      'length',
      10_001,
    )
  }
  // All four cases run in one measurement, so the limit holds for their sum.
  expect(processorTime(answer)).toBeLessThan(3000)
})

test('what is sent may be all that an example says', () => {
  const { exampleOf } = exampleMaker({})
  const said = (serializedValue: string) =>
    exampleOf({ examples: { a: { serializedValue } } }, { side: 'request' })
  // What parses as JSON becomes a value, anything else stays text. No schema is given, so neither
  // is fitted.
  expect([said('{"id": 7}'), said('id=7')]).toEqual([{ id: 7 }, 'id=7'])
})
