/*
 * Tries checkAssertion and valueAtJsonPath on fixed data. One table of checks that hold for the
 * sample answer serves twice: all of it for passing, and the first entry of each kind for failing
 * against an empty answer. After that come the exact words and evidence of failures, then the
 * paths on their own.
 */
import { expect, test } from 'vitest'
import { expectSaid } from '../../../locales/test/expect-said'
import type { Check } from '../checks/check-kinds'
import { checkAssertion } from './check-assertion'
import { valueAtJsonPath } from './json-path'

/**
 * Two pets share the name Tom, so a filter can have a second match; the tags are an empty list, a
 * filled one and null, which must stay apart.
 */
const pets = [
  { id: 7, name: 'Rex', tags: [] },
  { id: 8, name: 'Tom', tags: ['a'] },
  { id: 9, name: 'Tom', tags: null },
]
/**
 * Written as text, because 9007199254740993 lies above 2^53: as a JavaScript number it would be
 * rounded to 9007199254740992 before the test begins.
 */
const text = `{"count":3,"big":9007199254740993,"price":"1.5","next-page":null,"pets":${JSON.stringify(pets)}}`
const response = {
  status: 201,
  headers: { 'X-Kind': 'dogs, cats', 'Set-Cookie': ['session=abc', 'b=2'] },
  text,
}
/**
 * The variable id is the text "7" while the pet's id is the number 7, so a filled-in value has to
 * match across the two types.
 */
const check = (assertion: Check) =>
  checkAssertion(
    { name: 'it', ...assertion },
    { response, durationMs: 40 },
    (name) => ({ id: '7', kind: 'dogs' })[name],
  )

/**
 * Extract picks the one member of the union with that kind, and Omit drops assert, which the key
 * of the table already gives.
 */
type Operands<Kind> = Omit<Extract<Check, { assert: Kind }>, 'assert'>
/** What that answer has, by the kind of the check: a new one needs its own. */
const holding: { [Kind in Check['assert']]: Operands<Kind>[] } = {
  status: [{ value: 201 }],
  header: [{ key: 'x-kind', contains: '{{kind}}' }, { key: 'set-cookie' }],
  bodyContains: [{ contains: '"Rex"' }],
  bodyEquals: [{ body: text }],
  responseTime: [{ max: 40 }],
  jsonPath: [
    { path: '$.next-page', equals: null },
    { path: '$.next-page', exists: true },
    { path: '$.previous', exists: false },
    // A variable is a text, whatever the answer has in its place.
    { path: '$.pets[0]', equals: { tags: [], name: 'Rex', id: '{{ id }}' } },
    { path: '$.pets[?(@.id == {{id}})].name', equals: 'Rex' },
    { path: '$.big', equals: Number('9007199254740993') },
    // Nobody has a value for it: the braces are meant.
    { path: '$.pets[?(@.name === "{{nobody}}")]', exists: false },
  ],
}

// Object.entries loses the tie between a kind and its operands, hence the cast.
test.each(
  Object.entries(holding).flatMap(([assert, all]) => all.map((one) => ({ assert, ...one }) as Check)),
)('%j holds', (assertion) => {
  expect(check(assertion)).toEqual({ name: 'it', passed: true })
})

// The first entry of each kind has to fail for an empty body with status 500 after 1000 ms, so
// mind the order in the table: a max of 40 is exceeded, and $.next-page leads nowhere.
test.each(Object.entries(holding))('why a check "%s" fails is said in all languages', (assert, [one]) => {
  const { error = '' } = checkAssertion(
    { name: 'it', assert, ...one } as Check & { name: string },
    { response: { status: 500, headers: {}, text: '' }, durationMs: 1000 },
    () => undefined,
  )
  expectSaid(error)
})

// Each row has the check, its error, and the expected and actual of its evidence. Where only
// presence counts, the evidence is true or false. For Set-Cookie the error shows dots, while the
// evidence keeps the real value.
test.each<[Check, string, unknown, unknown]>([
  [{ assert: 'status', value: 200 }, 'Expected 200, got 201', 200, 201],
  [{ assert: 'header', key: 'ETag' }, 'There is no header ETag', true, false],
  [
    { assert: 'header', key: 'X-Kind', contains: 'birds' },
    'Expected "birds" in X-Kind, got "dogs, cats"',
    'birds',
    'dogs, cats',
  ],
  // The words go to the console as they are.
  [
    { assert: 'header', key: 'Set-Cookie', contains: 'z' },
    'Expected "••••••" in Set-Cookie, got "••••••"',
    'z',
    'session=abc, b=2',
  ],
  [{ assert: 'responseTime', max: 39.5 }, 'Expected at most 39.5 ms, took 40 ms', '≤ 39.5 ms', 40],
  [{ assert: 'jsonPath', path: '$.count', equals: '3' }, 'Expected "3", got 3', '3', 3],
  [{ assert: 'jsonPath', path: '$.price', equals: 1.5 }, 'Expected 1.5, got "1.5"', 1.5, '1.5'],
  [{ assert: 'jsonPath', path: '$.pets[0].id', equals: 8, exists: true }, 'Expected 8, got 7', 8, 7],
  // More than was expected is something else.
  [{ assert: 'jsonPath', path: '$.pets[1].tags', equals: [] }, 'Expected [], got ["a"]', [], ['a']],
  [
    { assert: 'jsonPath', path: '$.pets[1]', equals: { id: 8 } },
    'Expected {"id":8}, got {"id":8,"name":"Tom","tags":["a"]}',
    { id: 8 },
    pets[1],
  ],
  [{ assert: 'jsonPath', path: '$.sum', equals: 8 }, 'Expected 8 at $.sum, found nothing', 8, undefined],
  [{ assert: 'jsonPath', path: '$.sum', exists: true }, 'Expected a value at $.sum', true, false],
  [{ assert: 'jsonPath', path: '$.count', exists: false }, 'Expected no value at $.count', false, true],
])('%j says what was expected and what came', (assertion, error, expected, actual) => {
  // The kind and path of the evidence are not compared here, as toMatchObject ignores what it
  // isn't given.
  expect(check(assertion)).toMatchObject({ passed: false, error, evidence: { expected, actual } })
})

// A filter gives its first match, or with [1] its second, so Tom leads to 8 and then to 9. Only a
// value's own members count, which is why constructor leads to nothing.
test.each([
  ['$', { pets }],
  ['$.pets[1].name', 'Tom'],
  ['pets[2].tags', null],
  ['$.pets.length', 3],
  ["$.pets[?(@.name == 'Tom')].id", 8],
  ['$.pets[?(@.name=="Tom")][1].id', 9],
  ['$.pets[?(@.tags == null)].id', 9],
  ['$.pets[?(@.id === 70)].id', undefined],
  ['$.pets.constructor', undefined],
])('%s leads to %j', (path, expected) => {
  expect(valueAtJsonPath({ pets }, path)).toEqual(expected)
})

test.each(['$..id', '$.pets[*].id', '$.*', '$.pets[-1]', '$.pets[?(@.id > 3)]'])(
  '%s is refused, not taken for a missing value',
  (path) => {
    // With exists: false a path that merely finds nothing would pass. Reading these paths throws
    // instead, and checkAssertion turns that into a failed check whose error names the path.
    const { passed, error } = check({ assert: 'jsonPath', path, exists: false })
    expect([passed, error]).toEqual([false, expect.stringContaining(path)])
  },
)

test('two long ids that differ in their last digit are two', () => {
  // The ids are wanted as texts, since both would be the same number if written as number
  // literals.
  const holds = (equals: string) => check({ assert: 'jsonPath', path: '$.big', equals }).passed
  expect([holds('9007199254740993'), holds('9007199254740992')]).toEqual([true, false])
})

test('a path finds a name with marks in it', () => {
  // In single quotes both the quote mark and the backslash are escaped; in double quotes the
  // literal is read as JSON, where only the backslash needs it.
  const root = { people: [{ name: "O'Neil \\ Co", id: 1 }] }
  for (const written of [`'O\\'Neil \\\\ Co'`, `"O'Neil \\\\ Co"`])
    expect(valueAtJsonPath(root, `$.people[?(@.name == ${written})].id`), written).toBe(1)
})
