/*
 * Follows a model's reply on its way to a plan: the JSON is found in the text, members are
 * normalized, limits are applied, and whatever is lost shows up in `warnings` or as an error. Most
 * tests compare the plan and its warnings together, so a silent loss would be noticed as well as a
 * wrong value. The last two cover tables: rows stay out of what the model sees, and a reply gets
 * them back by naming the table.
 */
import { expect, test } from 'vitest'
import { i18n } from '../../../locales/i18n'
import { normalizeScenarioPlan, parseScenarioPlan } from './parse-plan'
import { tableInShort, withRowsAside } from './plan-tables'

const { t } = i18n
const read = (plan: object) => normalizeScenarioPlan(plan, t)
/**
 * Wraps a request in a plan of one step, which is why the warnings of these tests begin with "Step
 * 1:".
 */
const stepOf = (request: object) => {
  const { plan, warnings } = read({ steps: [{ ref: 'GET /a', request }] })
  return { request: plan.steps[0]!.request, warnings }
}

// `headers` and `body` stand outside `values`, the extractions lack `from`, and the status check
// says `equals` instead of `value`. All are brought into the full form without a warning.
test('a request may be written a little shorter than it was shown', () => {
  const short = {
    headers: { A: 'b' },
    body: { c: 1 },
    extract: [
      { name: 'id', path: '$.id' },
      { name: 'next', key: 'Link' },
    ],
    assertions: [{ assert: 'status', equals: 201 }],
  }
  expect(stepOf(short)).toEqual({
    warnings: [],
    request: {
      values: { header: { A: 'b' }, body: { c: 1 } },
      extract: [
        { name: 'id', from: 'body', path: '$.id' },
        { name: 'next', from: 'header', key: 'Link' },
      ],
      assertions: [{ assert: 'status', value: 201, name: 'Status is 201' }],
    },
  })
})

// The JSON sits in a fenced block after some prose, below a `scenario` member, so this covers the
// search for the plan as well as its contents.
test('a reply becomes a plan with names for what the model left unnamed', () => {
  const reply = `Here it is:\n\`\`\`json\n${JSON.stringify({
    scenario: {
      name: ' Checkout ',
      iterations: '3',
      stopOnFailure: null,
      variables: { baseUrl: 'http://a.example', count: 2, on: true, none: null, list: [] },
      data: [{ user: 'ana', age: 7, tags: ['x'] }],
      steps: [
        {
          method: 'post',
          path: ' /orders ',
          id: 'made-up',
          request: {
            values: { body: null, query: 'no object', contentType: ' text/plain ' },
            extract: [{ name: 'id', from: 'body', path: '$.id' }],
            assertions: [
              { assert: 'status', value: '201' },
              { assert: 'jsonPath', path: '$.id', exists: 'false' },
              { assert: 'jsonPath', path: '$.id', equals: null },
              { assert: 'header', key: 'ETag', contains: '"' },
              { assert: 'responseTime', max: 1.5 },
              { assert: 'bodyEquals', body: { a: 1 } },
            ],
            data: [],
            scripts: { preRequest: '  ', test: ' pm.test() ' },
          },
        },
        { ref: 'get /orders/{{id}}', skip: true, name: '' },
      ],
    },
  })}\n\`\`\``
  // Numbers written as text become numbers, while variables and cells become text. The variables
  // `none` and `list` are dropped, but the list in the cell `tags` is kept as JSON text. The blank
  // script, the query that is no object, the empty `data` and the invented `id` go without a
  // warning, whereas the null body stays because null is a value to send.
  expect(parseScenarioPlan(reply, t)).toEqual({
    warnings: [],
    plan: {
      name: 'Checkout',
      stopOnFailure: true,
      iterations: 3,
      variables: { baseUrl: 'http://a.example', count: '2', on: 'true' },
      data: [{ user: 'ana', age: '7', tags: '["x"]' }],
      steps: [
        {
          method: 'POST',
          path: '/orders',
          request: {
            scripts: { test: ' pm.test() ' },
            values: { body: null, contentType: 'text/plain' },
            extract: [{ name: 'id', from: 'body', path: '$.id' }],
            assertions: [
              { assert: 'status', value: 201, name: 'Status is 201' },
              { assert: 'jsonPath', path: '$.id', exists: true, name: '$.id exists' },
              { assert: 'jsonPath', path: '$.id', equals: null, name: '$.id = null' },
              { assert: 'header', key: 'ETag', contains: '"', name: 'Response header ETag contains """' },
              { assert: 'responseTime', max: 1.5, name: 'Responds within 1.5 ms' },
              { assert: 'bodyEquals', body: '{"a":1}', name: 'Body equals expected text' },
            ],
          },
        },
        { ref: 'get /orders/{{id}}', skip: true },
      ],
    },
  })
})

test('what a plan holds too much, or wrongly, is left out and told', () => {
  const long = 'x'.repeat(40_000)
  const steps = Array.from({ length: 30 }, () => ({ ref: 'GET /a' }) as object)
  // This script is longer than a plan may hold and would throw if it were read. It belongs to step
  // 27, beyond the 24 that are kept, so the test also shows that steps are cut before they are
  // normalized.
  steps[26] = { ref: 'GET /a', request: { scripts: { test: long } } }
  const { plan, warnings } = read({ steps, iterations: 40 })
  expect([plan.steps.length, plan.iterations, warnings]).toEqual([
    24,
    25,
    [
      'Only the first 24 of 30 steps were kept.',
      'Scenario: only the first 25 of 40 requested iterations were kept.',
    ],
  ])
  // The number 5 disappears silently, while the object without an endpoint is reported. It is
  // called step 3, its place in the reply, although just one step is left in the plan.
  expect(read({ steps: [{ ref: 'get /users' }, 5, { name: 'x' }], iterations: 'abc' })).toEqual({
    plan: { name: 'Untitled scenario', steps: [{ ref: 'get /users' }] },
    warnings: [
      'Step 3 was missing an endpoint reference and was skipped.',
      'Scenario: the declared iteration count was not a positive number and was ignored.',
    ],
  })
  // A fraction above one is accepted without a complaint, unlike the text above.
  expect(read({ steps: [{ ref: 'GET /a' }], iterations: 1.9 })).toMatchObject({ warnings: [] })

  const good = { assert: 'status', value: 200 }
  const bad = { assert: 'status', value: 600 }
  // The cut to 12 comes first and the reading second: 3 bad and 9 good ones are taken, so 9
  // remain, and the last 3 good ones do not move up to fill the gap.
  const checks = stepOf({
    assertions: [bad, bad, { assert: 'status', value: 99.5 }, ...Array(12).fill(good)],
  })
  expect(checks.request?.assertions).toHaveLength(9)
  expect(checks.warnings).toEqual([
    'Step 1: only the first 12 of 15 assertions were kept.',
    expect.stringMatching(
      /^Step 1: 3 of 12 assertions did not match a supported check and were ignored\. Ask the AI to reissue them using status, header, .+, or \w+\.$/,
    ),
  ])
  // Nothing usable is left, so the step has no request. `toEqual` ignores members that are
  // undefined, which is why the expected object can leave it out.
  expect(stepOf({ extract: [{ name: 'a', from: 'cookie' }] })).toEqual({
    warnings: ['Step 1: 1 of 1 variable extraction could not be read and was ignored.'],
  })
  // Both limits hit the same row: 60 columns of 40,000 characters come out as 50 columns of 2,000.
  const wide = Object.fromEntries(Array.from({ length: 60 }, (_, index) => [`c${index}`, long]))
  const rows = stepOf({ data: [wide, 7, 'x'] })
  expect(Object.values(rows.request!.data![0]!).map(({ length }) => length)).toEqual(Array(50).fill(2000))
  expect(rows.warnings).toEqual([
    'Step 1: 2 data rows were not an object with values and were ignored.',
    'Step 1: data rows with more than 50 columns had the extra columns truncated.',
  ])
  // Exactly 100 rows pass without a warning; the 101st brings one.
  const many = (count: number) => Array.from({ length: count }, (_, index) => ({ n: index }))
  const kept = [100, 101].map((count) => stepOf({ data: many(count) }))
  expect(kept.map(({ request }) => request!.data!.length)).toEqual([100, 100])
  expect(kept.map((each) => each.warnings)).toEqual([
    [],
    ['Step 1: only the first 100 of 101 data rows were kept.'],
  ])
})

// These problems reject the whole reply instead of adding a warning. The last script is one
// character over the limit of 32,768. The reference "a" gets as far as the script checks because
// no inventory is at hand here to compare it with.
test.each([
  [{ steps: {} }, 'Scenario response must contain a steps[] array.'],
  [null, 'Scenario response must contain a steps[] array.'],
  [
    { steps: [{ name: 'x' }] },
    'Scenario response contains no usable steps; every ref must match an inventory endpoint.',
  ],
  [
    { steps: [{ ref: 'a', request: { scripts: { preRequest: 5 } } }] },
    'Step 1: preRequest script must be a string.',
  ],
  [
    { steps: [{ ref: 'a', request: { scripts: { test: 'x'.repeat(32_769) } } }] },
    'Step 1: test script exceeds 32768 characters.',
  ],
])('%j is no plan', (reply, problem) => {
  expect(() => parseScenarioPlan(JSON.stringify(reply), t)).toThrow(problem)
})

// "Table 1" finds "table 1", so case does not matter. "table 2" is not among the tables, stays a
// text, and is then turned away as data that is no array.
test('a plan takes the rows of a table that the user keeps, by its name', () => {
  const rows = [{ email: 'ana@a.example' }, { email: 'bob@a.example' }]
  const table = { name: 'table 1', about: '', columns: ['email'], rows }
  const step = { ref: 'GET /a', request: { data: 'table 2' } }
  const { plan, warnings } = parseScenarioPlan(JSON.stringify({ data: 'Table 1', steps: [step] }), t, [table])
  expect(plan.data).toEqual(rows)
  expect(warnings).toEqual(['Step 1: data rows must be an array of row objects and were ignored.'])
})

// The rows are replaced by the name of a table that holds them, one for the scenario and one for
// the step.
test('a plan goes to the model without its rows, and comes back with those that are meant', () => {
  const rows = [
    { user: 'Evans, Eva', city: 'Kiel', plan: 'basic' },
    { user: 'Max', city: 'Bonn', plan: 'pro' },
  ]
  const aside = withRowsAside({ name: 'A', data: rows, steps: [{ ref: 'GET /a', request: { data: rows } }] })
  expect(aside.plan).toMatchObject({
    data: 'rows of the scenario',
    steps: [{ request: { data: 'rows of step 1' } }],
  })
  // The name is taken apart from the rest because the replies below use it to refer to the rows.
  // In the sample row the user is redacted, while city and plan remain readable.
  const { name: table, ...short } = tableInShort(aside.tables[0]!)
  expect(short).toEqual({
    columns: ['user', 'city', 'plan'],
    rowCount: 2,
    firstRow: { user: '[redacted]', city: 'Kiel', plan: 'basic' },
  })
  const rowsOf = (data: unknown) =>
    parseScenarioPlan(JSON.stringify({ data, steps: [{ ref: 'GET /a' }] }), t, aside.tables).plan.data
  expect(rowsOf(table)).toEqual(rows)
  // A filter may be a single text or a list. "eva" matches the cell "Evans, Eva" regardless of
  // case, so that row goes and Max stays.
  expect(rowsOf({ table, without: 'eva' })).toEqual([rows[1]])
  // `only` picks Max, `set` then changes his city, and `add` appends Tom. Tom has no city, so
  // `set` does not reach added rows.
  expect(rowsOf({ table, only: ['Max'], set: { city: 'Ulm' }, add: [{ user: 'Tom' }] })).toEqual([
    { ...rows[1], city: 'Ulm' },
    { user: 'Tom' },
  ])
  // "Ev" merely begins the words of "Evans, Eva" and matches none of them whole. A filter that
  // finds no row fails, so a mistyped name cannot pass for a row that was removed.
  expect(() => rowsOf({ table, without: ['Ev'] })).toThrow('No row of "rows of the scenario" holds "Ev".')
})
