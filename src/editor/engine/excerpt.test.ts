/*
 * Checks that completions and descriptions in a text above maxAnalysedLength work as in a short
 * one. Documents of the same shape but different size are generated, something is typed at the
 * same place in both, and the labels are compared. The answers must also carry line numbers of the
 * full text, not of an excerpt.
 */
import { dump } from 'js-yaml'
import { expect, test } from 'vitest'
import { metaSchemaOf } from '../openapi-source/meta-schemas'
import { suggest } from './completions/suggest'
import { describe } from './describe'
import { maxAnalysedLength } from './editor-mode'

const operation = (at: number) => ({
  summary: `Operation ${at}`,
  tags: [`tag${at % 3}`],
  responses: { 200: { description: 'x\ny'.repeat(300), content: { 'application/json': { schema: {} } } } },
})
const documentOf = (count: number) => ({
  openapi: '3.1.0',
  info: { title: 'Shop', version: '1' },
  tags: [{ name: 'declared', description: 'd' }],
  paths: Object.fromEntries(Array.from({ length: count }, (_, at) => [`/p${at}`, { get: operation(at) }])),
  components: { schemas: { Order: { type: 'object', properties: { id: { type: 'string' } } }, Pet: {} } },
})

/** What is typed behind which line, and something that the list has to hold. */
const places = [
  ['summary: Operation 2', 'op', 'operationId'],
  ['summary: Operation 2', 'tags: [', 'declared'],
  ['/p2:', '  post:\n      requestBody:\n        $ref: ', undefined],
  ['id:', '  $ref: ', "'#/components/schemas/Pet'"],
  ['components:', 'sec', 'security'],
] as const

const labelsAt = (text: string, line: string, typed: string) => {
  const lines = text.split('\n')
  const at = lines.findIndex((each) => each.trim() === line)
  const indent = /^ */.exec(lines[at]!)![0]
  const added = `${indent}${typed}`.split('\n')
  lines.splice(at + 1, 0, ...added)
  // One-based, right behind the last character typed; `at` is a zero-based index, hence the 1.
  const cursor = { line: at + 1 + added.length, column: added.at(-1)!.length + 1 }
  const request = { text: lines.join('\n'), mode: 'yaml' as const, cursor, schema: metaSchemaOf(text) }
  const list = suggest({ ...request, enableInlineSuggestions: true })
  return {
    labels: list?.suggestions.map(({ label }) => label),
    isThere: !list || list.range.line === cursor.line,
  }
}

test('a long document gets the suggestions of a short one', () => {
  const [short, long] = [10, 800].map((count) => dump(documentOf(count)))
  expect(short!.length).toBeLessThan(maxAnalysedLength)
  // Without these two lengths the comparison below would prove nothing about long texts.
  expect(long!.length).toBeGreaterThan(maxAnalysedLength)
  for (const [line, typed, label] of places) {
    const found = labelsAt(long!, line, typed)
    expect(found).toEqual(labelsAt(short!, line, typed))
    if (label) expect(found.labels).toContain(label)
  }
})

test('in JSON as well, and a key is described where it stands', () => {
  const text = JSON.stringify(documentOf(800), null, 2)
  // The one-based number of the summary line, and so also the zero-based index at which a line
  // directly below it is inserted.
  const line = text.slice(0, text.indexOf('"summary": "Operation 799"')).split('\n').length
  const schema = metaSchemaOf(text)
  const lines = text.split('\n').toSpliced(line, 0, '        "op')
  // Eight spaces and the three characters `"op` put the cursor at column 12.
  const cursor = { line: line + 1, column: 12 }
  const request = { text: lines.join('\n'), mode: 'json' as const, cursor, schema }
  const list = suggest({ ...request, enableInlineSuggestions: true })
  expect(list).toMatchObject({ range: { line: line + 1 } })
  expect(list?.suggestions.map(({ label }) => label)).toContain('operationId')
  const described = describe({ text, mode: 'json', cursor: { line: 3, column: 5 }, schema })
  expect(described?.range.line ?? 3).toBe(3)
})
