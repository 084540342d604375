import { expect, test } from 'vitest'
import { metaSchemaOf } from '../../openapi-source/meta-schemas'
import { applyEdits } from '../apply-edits'
import { TextLines } from '../text-lines'
import type { Position, TextRange } from '../text-range'
import { load } from '../yaml/read'
import { smartEnterIndent } from '../yaml/smart-enter'
import { dump } from '../yaml/write'
import { type SuggestRequest, suggest, suggestAutomatically, suggestInline } from './suggest'

const schema = {
  title: 'Shop',
  type: 'object',
  required: ['name'],
  properties: {
    name: { type: 'string', description: 'What it is called' },
    open: { type: 'boolean' },
    size: { enum: ['small', 'large'] },
    city: { type: 'string', default: 'Bern' },
    since: { type: 'string', format: 'date' },
    owner: { type: 'object', properties: { name: { type: 'string' }, age: { type: 'integer' } } },
    goods: {
      type: 'array',
      items: {
        type: 'object',
        required: ['id'],
        properties: { id: { type: 'integer' }, kind: { enum: ['x', 'yes', '1'] } },
      },
    },
  },
}

/** "|" marks the cursor. */
function request(marked: string, mode: SuggestRequest['mode'], snippets?: string[]): SuggestRequest {
  const offset = marked.indexOf('|')
  const text = marked.slice(0, offset) + marked.slice(offset + 1)
  const cursor = new TextLines(text).positionAt(offset)
  return { text, mode, cursor, schema, snippets, enableCompletion: true, enableInlineSuggestions: true }
}

function replaced(text: string, { line, column, endLine, endColumn }: TextRange, content: string): string {
  const lines = new TextLines(text)
  const offset = lines.offsetAt({ line, column })
  const end = lines.offsetAt({ line: endLine, column: endColumn })
  return applyEdits(text, [{ offset, length: end - offset, content }])
}

const withComma = (text: string, at: Position): string =>
  replaced(text, { ...at, endLine: at.line, endColumn: at.column }, ',')

/** The text after choosing what the list calls `label`. */
function chosen(marked: string, mode: SuggestRequest['mode'], label: string): string {
  const asked = request(marked, mode)
  const list = suggest(asked)!
  const suggestion = list.suggestions.find((each) => each.label === label)
  expect(suggestion, list.suggestions.map((each) => each.label).join()).toBeDefined()
  const result = replaced(asked.text, list.range, suggestion!.insertText)
  return list.missingComma ? withComma(result, list.missingComma) : result
}

test.each([
  ['a key', 'name: x\n|', 'city', 'name: x\ncity: Bern'],
  ['a key before another', 'o|\nname: x', 'open', 'open: \nname: x'],
  ['a key that has its colon', 'op|en: true', 'size', 'size: true'],
  ['a key of an object', 'owner:\n  n|\nopen: true', 'name', 'owner:\n  name: \nopen: true'],
  ['a key with an object', '|\nname: x', 'owner', 'owner:\n  \nname: x'],
  ['a further key of an item', 'goods:\n  - id: 1\n    |\n', 'kind', 'goods:\n  - id: 1\n    kind: \n'],
  ['a value', 'size: |\nname: x', 'large', 'size: large\nname: x'],
  ['a value right behind the colon', 'size:|', 'small', 'size: small'],
  ['a value in an item', 'goods:\n- kind: |', '"1"', 'goods:\n- kind: "1"'],
  ['a whole item', 'goods:\n  -|', 'Object (sample)', 'goods:\n  - id: 0\n    kind: x'],
  ['an item with its dash', 'goods:\n  |\nname: x', 'id...', 'goods:\n  - id: \nname: x'],
  [
    'a further item',
    'goods:\n  - id: 1\n    kind: x\n  |\n',
    'Object (sample)',
    'goods:\n  - id: 1\n    kind: x\n  - id: 0\n    kind: x\n',
  ],
  ['a key between brackets', 'owner: { name: x, |}', 'age', 'owner: { name: x, age: }'],
  ['a value between brackets', 'goods:\n  - { id: 1, kind: | }', 'x', 'goods:\n  - { id: 1, kind: x }'],
  [
    'a key in brackets over lines',
    'goods: [\n  { id: 1,\n    k|\n  }\n]',
    'kind',
    'goods: [\n  { id: 1,\n    kind: \n  }\n]',
  ],
  ['an item between brackets', 'goods: [|]', 'Object (sample)', 'goods: [{ id: 0, kind: x }]'],
  ['a key of brackets that has its colon', 'goods:\n  - { k|ind: 1 }', 'id', 'goods:\n  - { id: 1 }'],
  ['a key behind closed brackets', 'owner: {\n  name: x }\n|', 'open', 'owner: {\n  name: x }\nopen: '],
  ['the start of an item', 'goods:\n  - |\nname: x', 'id...', 'goods:\n  - id: \nname: x'],
  ['a whole document', '|', 'Shop (preview)', 'name: string\nopen: false\nsize: small'],
])('YAML: %s', (_, text, label, result) => expect(chosen(text, 'yaml', label)).toBe(result))

test.each([
  ['a last key', '{\n  "open": true,\n  |\n}', 'city', '{\n  "open": true,\n  "city": "Bern"\n}'],
  ['a key before another', '{\n  |\n  "open": true\n}', 'size', '{\n  "size": "small",\n  "open": true\n}'],
  ['a key on the line of the bracket', '{|"open": true}', 'goods', '{\n  "goods": [],"open": true}'],
  [
    'a key behind one without a comma',
    '{\n  "open": true\n  |\n}',
    'city',
    '{\n  "open": true,\n  "city": "Bern"\n}',
  ],
  ['a half typed key', '{\n  "ci|"\n}', 'city', '{\n  "city": "Bern"\n}'],
  ['a key without quotes', '{\n  ci|\n}', 'city', '{\n  "city": "Bern"\n}'],
  ['a key that has its colon', '{"op|": 1}', 'owner', '{"owner": 1}'],
  ['a value before another member', '{"size": |"open": true}', '"large"', '{"size": "large","open": true}'],
  ['a value in quotes', '{"size": "|", "open": true}', '"small"', '{"size": "small", "open": true}'],
  ['a value in a list', '{"goods": [{"kind": |}]}', '"yes"', '{"goods": [{"kind": "yes"}]}'],
  [
    'a whole item',
    '{"goods": [\n  |\n]}',
    'Object (sample)',
    '{"goods": [\n  {\n    "id": 0,\n    "kind": "x"\n  }\n]}',
  ],
])('JSON: %s', (_, text, label, result) => {
  expect(chosen(text, 'json', label)).toBe(result)
  expect(chosen(text, 'yaml', label)).toBe(result)
})

const components = 'components:\n  schemas:\n    Pet: {}\n    a/b: {}\n  parameters:\n    limit: {}\n'

test.each([
  [
    'yaml',
    `${components}x:\n  schema:\n    $ref: |`,
    ['"#/components/schemas/Pet"', '"#/components/schemas/a~1b"'],
  ],
  ['yaml', `${components}parameters:\n  - $ref: |`, ['"#/components/parameters/limit"']],
  ['json', '{"definitions": {"Pet": {}}, "schema": {"$ref": "|"}}', ['"#/definitions/Pet"']],
] as const)('a reference is offered the components of its kind (%s)', (mode, text, references) => {
  const asked = request(text, mode)
  expect(suggestAutomatically(asked)).toBe(mode === 'yaml' ? 'list' : 'leave')
  expect(suggest(asked)?.suggestions.map(({ insertText }) => insertText)).toEqual(references)
})

test('keys that are there are not offered; required ones come first', () => {
  const { suggestions } = suggest(request('open: true\n|', 'yaml'))!
  expect(suggestions.map(({ sortText }) => sortText)).toEqual([
    '0_name',
    '1_size',
    '1_city',
    '1_since',
    '1_owner',
    '1_goods',
  ])
  expect(suggestions[0]).toMatchObject({
    detail: 'string',
    documentation: 'What it is called',
    kind: 'property',
  })
})

test.each([
  ['name: x\ntext: |-\n  op|'.replace('|-', '>-'), 'yaml'],
  ['{"goods": []|}', 'json'],
  ['{"name": "x"}\n|', 'json'],
  ['unknown:\n  |', 'yaml'],
] as const)('nothing is offered at %j', (text, mode) => expect(suggest(request(text, mode))).toBeNull())

test.each([
  ['a likely value, as ghost text', 'city: |', 'inline', 'city: Bern'],
  ['a value right behind the colon', 'since:|', 'inline', 'since: "2025-01-01"'],
  ['the rest of a key', 'name: x\nci|', 'list', 'name: x\ncity: Bern'],
  ['a choice, as a list', 'size: |', 'list', undefined],
  ['a complete value', 'size: large|', 'inline', undefined],
  ['a JSON key', '{\n  "ci|"\n}', 'leave', '{\n  "city": "Bern"\n}'],
  ['an empty JSON line', '{\n  |\n}', 'list', '{\n  "name": ""\n}'],
])('opens by itself: %s', (_, text, opened, result) => {
  const asked = request(text, 'yaml')
  expect(suggestAutomatically(asked)).toBe(opened)
  const ghost = suggestInline(asked)
  expect(ghost ? replaced(asked.text, ghost.range, ghost.insertText) : undefined).toBe(result)
})

test('without ghost text the list offers everything', () => {
  const asked = { ...request('city: |', 'yaml'), enableInlineSuggestions: false }
  expect(suggestAutomatically(asked)).toBe('list')
  expect(suggest(asked)?.suggestions.map(({ label }) => label)).toEqual(['Bern'])
})

test('snippets go with the word before the cursor', () => {
  const snippets = ['pm.test("a", () => {\n  x\n})', 'pm.expect(1)', 'const pm = 1']
  const labels = (text: string) =>
    suggest(request(text, 'javascript', snippets))?.suggestions.map(({ label }) => label)
  expect(labels('pm|')).toEqual(['pm.test("a", () => {', 'pm.expect(1)', 'const pm = 1'])
  // The only one that fits is ghost text.
  expect(labels('pm.e|')).toBeUndefined()
  expect(suggestInline(request('  pm.e|', 'javascript', snippets))).toEqual({
    range: { line: 1, column: 7, endLine: 1, endColumn: 7 },
    insertText: 'xpect(1)',
  })
  expect(suggestInline(request('|', 'javascript', snippets))).toBeNull()
})

test('every suggestion leaves a document that can be read', () => {
  const document = {
    openapi: '3.1.0',
    info: { title: 'Pets', version: '1' },
    tags: [{ name: 'a' }, { name: 'b', description: 'c' }],
    paths: {
      '/a': { get: { parameters: [{ name: 'id', in: 'query' }], responses: { 200: { description: 'ok' } } } },
    },
  }
  const openApi = metaSchemaOf('openapi: 3.1.0')
  const yaml = dump(document).trimEnd().split('\n')
  const json = JSON.stringify(document, null, 2).split('\n')
  let count = 0
  const chooseAll = (mode: 'yaml' | 'json', marked: string) => {
    const asked = { ...request(marked, mode), schema: openApi, enableInlineSuggestions: false }
    const list = suggest(asked)
    for (const { insertText } of list?.suggestions ?? []) {
      const result = replaced(asked.text, list!.range, insertText)
      const complete = list!.missingComma ? withComma(result, list!.missingComma) : result
      expect(() => (mode === 'yaml' ? load(complete) : JSON.parse(complete)), complete).not.toThrow()
      count++
    }
  }
  yaml.forEach((content, index) => {
    const cursor = { line: index + 1, column: content.length + 1 }
    const indent = smartEnterIndent({ getLineContent: (line) => yaml[line - 1]! }, cursor)!
    chooseAll('yaml', yaml.toSpliced(index + 1, 0, `${' '.repeat(indent)}|`).join('\n'))
  })
  for (let line = 1; line < json.length; line++)
    chooseAll('json', json.toSpliced(line, 0, '    |').join('\n'))
  expect(count).toBeGreaterThan(200)
})
