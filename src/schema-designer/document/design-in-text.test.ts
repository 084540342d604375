/*
 * Checks that edits made in the schema designer change no more of a document's text than they
 * must, and that comments, quotes and order survive. A helper parses the text, applies the edits
 * to one schema as a tree and writes the result back into the text once. The tests then compare
 * lines before and after, or the places of the field names, for moves.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { asWritten } from '../../openapi/text/as-written'
import { updateSpecText } from '../../openapi/update-spec'
import { flattenSchemaTree } from '../model/flatten-schema-tree'
import { getAt, setAt } from '../model/paths'
import { editRow, type RowEdit } from '../model/tree-edits'

/**
 * The awkward cases are here on purpose: a key that looks like a number, which plain objects list
 * before all others, a field called __proto__, and comments beside and between fields.
 */
const yaml = `openapi: 3.1.0 # the newest
components:
  schemas:
    Order:
      type: object
      required: [id, "10"]
      properties:
        id: {type: string} # for ever
        "10":
          type: string
        # what was ordered
        lines:
          type: array
          items: {type: string}
        __proto__: {type: 'null'}
    Other: {type:   string}
`
const json = JSON.stringify(parseSpecCached(yaml), null, 2)

/** Does in the text what the designer does to a row, in one go. */
function design(text: string, row: string, ...edits: RowEdit[]): string {
  const path = ['components', 'schemas', 'Order']
  const document = parseSpecCached(text) as OpenApiDocument
  // The parsed value alone can't tell that "10" was written after id, so the text goes in along
  // with it.
  let root = asWritten(text, getAt(document, path), path) as JsonObject
  for (const edit of edits) {
    const tree = { root, expanded: new Set<string>() }
    // The row is looked up anew for each edit, as the edit before it has made a new root.
    const node = flattenSchemaTree(tree).nodes.find(({ key }) => key === row)!
    root = editRow(tree, node, edit).root
  }
  return updateSpecText(text, setAt(document, path, root))
}

/** The lines that went and those that came. */
function difference(before: string, after: string): string[] {
  // Lines are compared with their indentation and trimmed only for the answer. A line that merely
  // moved shows up in neither list, which is why moves are tested by position below.
  const old = before.split('\n')
  const now = after.split('\n')
  return [
    ...old.filter((line) => !now.includes(line)).map((line) => `-${line.trim()}`),
    ...now.filter((line) => !old.includes(line)).map((line) => `+${line.trim()}`),
  ]
}

test.each<[string, RowEdit, string[]]>([
  [
    'id',
    { kind: 'rename', name: 'key' },
    [
      '-required: [id, "10"]',
      '-id: {type: string} # for ever',
      '+required: [key, "10"]',
      '+key: {type: string} # for ever',
    ],
  ],
  ['10', { kind: 'describe', text: 'ten' }, ['+description: ten']],
  ['lines', { kind: 'required', required: true }, ['-required: [id, "10"]', '+required: [id, "10", lines]']],
  [
    '__proto__',
    { kind: 'type', type: 'integer' },
    ["-__proto__: {type: 'null'}", "+__proto__: {type: 'integer'}"],
  ],
])('an edit of %s touches only its own lines', (row, edit, lines) => {
  expect(difference(yaml, design(yaml, row, edit))).toEqual(lines)
})

test('the comment beside a type stays there when its first field comes', () => {
  const text = yaml.replace('"10":\n          type: string', '"10":\n          type: string # ten')
  // Both edits are done before the text is written, so the text goes from string to an object with
  // a field in a single step.
  const changed = design(text, '10', { kind: 'type', type: 'object' }, { kind: 'add-nested' })
  expect(difference(text, changed)).toEqual([
    '-type: string # ten',
    '+type: object # ten',
    '+properties:',
    '+newField:',
    '+type: string',
  ])
})

test.each([yaml, json])('fields are moved in the text, "10" among them', (text) => {
  // Sorts the four names by where they stand in the text, so the result is the order that a reader
  // sees.
  const names = (changed: string) =>
    ['id', '"10"', 'lines', '__proto__'].sort((a, b) => place(changed, a) - place(changed, b))
  // Allows for quotes around the name, so that one pattern fits YAML and JSON.
  const place = (changed: string, name: string) =>
    changed.search(new RegExp(`^ +"?${name.replaceAll('"', '')}"?:`, 'm'))
  const moved = design(text, 'lines', { kind: 'move', target: 0 })
  expect(names(moved)).toEqual(['lines', ...names(text).filter((name) => name !== 'lines')])
  // In the moved text "10" stands in neither the first nor the last of the four places, so both
  // targets really move it.
  for (const target of [0, 3]) {
    expect(names(design(moved, '10', { kind: 'move', target })).indexOf('"10"')).toBe(target)
  }
})
