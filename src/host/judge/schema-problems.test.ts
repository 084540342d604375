/*
 * Checks what schemaProblems tells of a value that does not fit, of a schema that is partly
 * unusable, and of a check that takes too long. The time limit is tried on its own first, then
 * through schemaProblems.
 */
import { expect, test, vi } from 'vitest'
import { inTime } from '../in-time'
import { schemaProblems } from './schema-problems'

// With spy the real function keeps running until a test replaces it.
vi.mock('../in-time', { spy: true })

test('the first problems are told, and how many there are besides; not that a condition held', () => {
  const names = ['a', 'b', 'c', 'd', 'e', 'f', 'g']
  const of = (value: unknown) => Object.fromEntries(names.map((name) => [name, value]))
  // Seven members are wrong: five are told, and the sixth entry counts the other 2.
  const { problems } = schemaProblems({ properties: of({ type: 'integer' }) }, of('x'))
  expect([problems.length, problems[0], problems.at(-1)]).toEqual([6, '/a must be integer', '2 more'])
  const conditional = JSON.parse('{"if": {"required": ["a"]}, "then": {"required": ["z"]}}')
  expect(schemaProblems(conditional, { a: 1 }).problems).toEqual(["/ must have required property 'z'"])
  // Some schemas say with a condition alone what may never be.
  const never = JSON.parse('{"if": {"required": ["a"]}, "else": false}')
  // For {} the only errors are of the kinds that are otherwise left out, so they are told after
  // all; without that the value would seem to fit.
  expect([{ a: 1 }, {}].map((value) => schemaProblems(never, value).problems.length > 0)).toEqual([
    false,
    true,
  ])

  // One fault of the schema hides none of the answer.
  const flawed = JSON.parse('{"properties": {"a": {"type": "interger"}, "b": {"type": "integer"}}}')
  expect(schemaProblems(flawed, { a: 1, b: 'x' })).toEqual({
    problems: ['/b must be integer'],
    unchecked: [expect.stringContaining('/properties/a/type "interger"')],
  })
})

test('what a document can make as long as it likes ends in time', () => {
  const work = () => {
    const end = Date.now() + 2000
    while (Date.now() < end);
  }
  expect(() => inTime(work, 20)).toThrow('timed out')

  // Such an answer is neither right nor wrong.
  vi.mocked(inTime).mockImplementationOnce((check) => inTime(check, 20))
  // The nested repetition can split 40 letters in exponentially many ways, and the final ! makes
  // each of them fail.
  expect(schemaProblems({ pattern: '^(a+)+$' }, `${'a'.repeat(40)}!`)).toEqual({
    problems: [],
    unchecked: [expect.stringContaining('did not end')],
  })
})
