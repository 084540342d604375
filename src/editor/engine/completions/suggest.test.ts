/*
 * Runs the completions on small texts with a marked cursor and compares what comes out: the text
 * after a choice, the labels on offer or the ghost text. `request` turns a marked text into what
 * `suggest` and `suggestInline` take, and `replaced` puts an answer into its range, so that most
 * expectations are readable documents instead of offsets. `chosen` joins the two and adds what the
 * editor types and the comma that may be missing. Requests carry the small schema below unless a
 * test swaps it; the tests at the end use the OpenAPI meta-schema.
 */
import { expect, test } from 'vitest'
import { metaSchemaOf } from '../../openapi-source/meta-schemas'
import { applyEdits } from '../apply-edits'
import { TextLines } from '../text-lines'
import type { Position, TextRange } from '../text-range'
import { load } from '../yaml/read'
import { smartEnterIndent } from '../yaml/smart-enter'
import { dump } from '../yaml/write'
import { type SuggestRequest, suggest, suggestInline } from './suggest'

/**
 * The tests rely on how these differ: `size` is a choice, `city` has a default, `since` has just a
 * format, and `name` is the one required key. The order counts too, since one test expects the
 * keys of an empty object in exactly this order. The '1' of `kind` is a text that YAML would read
 * as a number if it stood without quotes.
 */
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
    rooms: { type: 'integer', default: 0 },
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
  // The first bar is the cursor, so each marked text needs one, and no other bar may stand before
  // it. A second one further on would stay in the text.
  const offset = marked.indexOf('|')
  const text = marked.slice(0, offset) + marked.slice(offset + 1)
  const cursor = new TextLines(text).positionAt(offset)
  return { text, mode, cursor, schema, snippets, enableInlineSuggestions: true }
}

/**
 * Both ends become offsets of the unchanged text, so the range must have been made for this very
 * text. Where the two ends are equal nothing is removed and the content is just inserted.
 */
function replaced(text: string, { line, column, endLine, endColumn }: TextRange, content: string): string {
  const lines = new TextLines(text)
  const offset = lines.offsetAt({ line, column })
  const end = lines.offsetAt({ line: endLine, column: endColumn })
  return applyEdits(text, [{ offset, length: end - offset, content }])
}

const withComma = (text: string, at: Position): string =>
  replaced(text, { ...at, endLine: at.line, endColumn: at.column }, ',')

/**
 * The text after choosing what the list calls `label`, without the brackets and quotes that the editor adds to those
 * it types. "¦" stands where the user goes on, if not at the end.
 */
function chosen(marked: string, mode: SuggestRequest['mode'], label: string): string {
  const asked = request(marked, mode)
  const list = suggest(asked)!
  const suggestion = list.suggestions.find((each) => each.label === label)
  // The labels on offer serve as the message, so a failure shows what the list had instead.
  expect(suggestion, list.suggestions.map((each) => each.label).join()).toBeDefined()
  const { insertText, behindCursor, thenTypes = '' } = suggestion!
  // What is typed before the cursor goes ahead of the mark and `behindCursor` after it: choosing
  // `size` before another JSON member gives `"size": ¦,`.
  const typed = thenTypes + (behindCursor ? `¦${behindCursor}` : '')
  const result = replaced(asked.text, list.range, insertText + typed)
  // The comma belongs behind the entry before the cursor, ahead of the replaced range. Its
  // position therefore still holds after the replacement, and the order of the two edits does no
  // harm.
  return list.missingComma ? withComma(result, list.missingComma) : result
}

// The list is not narrowed to the typed letters: with the cursor in `op|en`, `size` can still be
// chosen and takes the place of the whole word. A new key brings along the default of `city` but
// not the 0 of `rooms`, and a choice such as `kind` is left blank behind its colon.
test.each([
  ['a key', 'name: x\n|', 'city', 'name: x\ncity: Bern'],
  ['a key with a number', 'name: x\n|', 'rooms', 'name: x\nrooms: '],
  ['a key before another', 'o|\nname: x', 'open', 'open: \nname: x'],
  ['a key that has its colon', 'op|en: true', 'size', 'size: true'],
  ['a key of an object', 'owner:\n  n|\nopen: true', 'name', 'owner:\n  name: \nopen: true'],
  ['a key with an object', '|\nname: x', 'owner', 'owner:\n  \nname: x'],
  ['a further key of an item', 'goods:\n  - id: 1\n    |\n', 'kind', 'goods:\n  - id: 1\n    kind: \n'],
  ['a key below a list', 'goods:\n- id: 1\no|', 'open', 'goods:\n- id: 1\nopen: '],
  ['a value', 'size: |\nname: x', 'large', 'size: large\nname: x'],
  ['a value right behind the colon', 'size:|', 'small', 'size: small'],
  ['a value in an item', 'goods:\n- kind: |', "'1'", "goods:\n- kind: '1'"],
  ['a whole item', 'goods:\n  -|', 'Object (sample)', 'goods:\n  - id: 0\n    kind: x'],
  ['an item with its dash', 'goods:\n  |\nname: x', 'id', 'goods:\n  - id: \nname: x'],
  [
    'a further item',
    'goods:\n  - id: 1\n    kind: x\n  |\n',
    'Object (sample)',
    'goods:\n  - id: 1\n    kind: x\n  - id: 0\n    kind: x\n',
  ],
  ['a key between brackets', 'owner: { name: x, |}', 'age', 'owner: { name: x, age: }'],
  ['a value between brackets', 'goods:\n  - { id: 1, kind: | }', 'x', 'goods:\n  - { id: 1, kind: x }'],
  ['a value that needs quotes between brackets', 'goods: [{ kind: |}]', "'1'", "goods: [{ kind: '1'}]"],
  ['a value in quotes between brackets', 'goods: [{ kind: "|" }]', 'yes', 'goods: [{ kind: "yes" }]'],
  [
    'a key in brackets over lines',
    'goods: [\n  { id: 1,\n    k|\n  }\n]',
    'kind',
    'goods: [\n  { id: 1,\n    kind: \n  }\n]',
  ],
  ['an item between brackets', 'goods: [|]', 'Object (sample)', 'goods: [{ id: 0, kind: x }]'],
  ['a key of brackets that has its colon', 'goods:\n  - { k|ind: 1 }', 'id', 'goods:\n  - { id: 1 }'],
  ['a key behind closed brackets', 'owner: {\n  name: x }\n|', 'open', 'owner: {\n  name: x }\nopen: '],
  ['any key at the start of an item', 'goods:\n  - k|\nname: x', 'kind', 'goods:\n  - kind: \nname: x'],
  ['a key with a list', '|\nname: x', 'goods', 'goods:\n  - \nname: x'],
  ['a value in quotes', "size: '|'", 'large', "size: 'large'"],
  ['a value in quotes that nobody closed', 'size: "la|', 'large', 'size: "large"'],
  ['a value before the rest of another', 'size: s|mall # ours', 'large', 'size: large # ours'],
  ['a whole document', '|', 'Shop (preview)', 'name: string\nopen: false\nsize: small'],
])('YAML: %s', (_, text, label, result) => expect(chosen(text, 'yaml', label)).toBe(result))

// A comma can be due on either side. A member that follows gets one behind the cursor, as in
// `"size": ¦,`, while an entry before that lacks one is mended through `missingComma`, as in the
// case of `"open": true` without a comma.
test.each([
  ['a last key', '{\n  "open": true,\n  |\n}', 'city', '{\n  "open": true,\n  "city": "Bern"\n}'],
  ['a key before another', '{\n  |\n  "open": true\n}', 'size', '{\n  "size": ¦,\n  "open": true\n}'],
  ['a key on the line of the bracket', '{|"open": true}', 'goods', '{\n  "goods": [¦,"open": true}'],
  [
    'a key behind one without a comma',
    '{\n  "open": true\n  |\n}',
    'city',
    '{\n  "open": true,\n  "city": "Bern"\n}',
  ],
  ['a key with an object', '{\n  |\n}', 'owner', '{\n  "owner": {\n\n}'],
  ['a key with a text', '{"na|"}', 'name', '{"name": "}'],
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
  // The notation is found from the text as well as the mode, so JSON in a YAML editor has to give
  // the same edits.
  expect(chosen(text, 'yaml', label)).toBe(result)
})

/**
 * The slash in `a/b` is there for the escape: a JSON pointer writes it as `~1`, otherwise it would
 * part two steps of the path.
 */
const components = 'components:\n  schemas:\n    Pet: {}\n    a/b: {}\n  parameters:\n    limit: {}\n'

// Where nothing is quoted yet, the reference gets single quotes; the text with `"y"` in it gets
// double ones. With the cursor between quotes the opening one stays and the closing one is
// replaced, so the inserted text ends with a quote but does not begin with one.
test.each([
  [`${components}x:\n  schema:\n    $ref: |`, ["'#/components/schemas/Pet'", "'#/components/schemas/a~1b'"]],
  [`${components}x: "y"\nparameters:\n  - $ref: |`, ['"#/components/parameters/limit"']],
  [`${components}parameters:\n  - $ref: '|'`, ["#/components/parameters/limit'"]],
  ['{"definitions": {"Pet": {}}, "schema": {"$ref": "|"}}', ['"#/definitions/Pet"']],
])('a reference is offered the components of its kind: %j', (text, references) => {
  // With `onlyChoices` the list stays shut unless the value is a choice, so this also proves that
  // references count as one.
  const asked = { ...request(text, 'yaml'), onlyChoices: true }
  expect(suggest(asked)?.suggestions.map(({ insertText }) => insertText)).toEqual(references)
})

test('a sample has to be chosen: no letter begins it', () => {
  const list = suggest(request('goods: a|', 'yaml'))
  expect(list?.suggestions.map(({ label, filterText }) => [label, filterText])).toEqual([
    ['Array (sample)', ''],
  ])
})

test('a new level is as deep as those of the document', () => {
  // The key stands at column 1, so its content goes 0 + 4 spaces deep instead of the usual 2.
  const list = suggest({ ...request('name: x\no|', 'yaml'), indentSize: 4 })
  expect(list?.suggestions.find(({ label }) => label === 'owner')?.insertText).toBe('owner:\n    ')
})

test('keys that are there are not offered; required ones come first', () => {
  const { suggestions } = suggest(request('open: true\n|', 'yaml'))!
  // Sorts by `sortText`, as plain strings. `toSorted` leaves `suggestions` alone, so the check of
  // its first entry below is about the order in which the list was returned.
  const inOrder = suggestions.toSorted((a, b) => (a.sortText < b.sortText ? -1 : 1))
  expect(inOrder.map(({ label }) => label)).toEqual([
    'name',
    'city',
    'goods',
    'owner',
    'rooms',
    'since',
    'size',
  ])
  expect(suggestions[0]).toMatchObject({
    detail: 'string',
    documentation: 'What it is called',
    kind: 'property',
  })
})

// The block text is written with `|-` and turned into `>-` before use, because `request` would
// take that first bar for the cursor. `suggest` gives null for an empty list too, so these cases
// don't tell "no list" from "a list without entries".
test.each([
  ['name: x\ntext: |-\n  op|'.replace('|-', '>-'), 'yaml'],
  ['{"goods": []|}', 'json'],
  ['{"name": "x"}\n|', 'json'],
  ['unknown:\n  |', 'yaml'],
  ['name: x # op|', 'yaml'],
  ['name: x\n  op|', 'yaml'],
  ['goods:\n  - id: 1\n  op|', 'yaml'],
  ['name: some op|', 'yaml'],
  ['"op|"', 'yaml'],
  ['size: "large"|', 'yaml'],
] as const)('nothing is offered at %j', (text, mode) => expect(suggest(request(text, mode))).toBeNull())

// `undefined` stands for a list that did not open. `city` has a default, but that is only an
// example and not a choice; a dash or an opened quote for a key is enough, since both show that
// something is being written.
test.each([
  ['size: |', 'yaml', ['small', 'large']],
  ['open: |', 'yaml', ['true', 'false']],
  ['goods:\n  - |', 'yaml', ['id', 'kind', 'Object (sample)']],
  ['{"size": |}', 'json', ['"small"', '"large"']],
  ['{"|"}', 'json', ['name', 'open', 'size', 'city', 'since', 'rooms', 'owner', 'goods']],
  // Neither an indentation nor the space after a colon is a wish for something made up.
  ['owner:\n  |', 'yaml', undefined],
  ['owner: |', 'yaml', undefined],
  ['city: |', 'yaml', undefined],
  ['{\n  |\n}', 'json', undefined],
] as const)('before a word is begun only a choice opens the list: %j', (text, mode, labels) => {
  const list = suggest({ ...request(text, mode), onlyChoices: true })
  expect(list?.suggestions.map(({ label }) => label)).toEqual(labels)
})

// Ghost text needs a stated value, nothing behind the cursor on its line, and typed letters that
// the value begins with. For `city: B|` the range goes back one column and `Bern` replaces the
// `B`; a fully typed `Bern` leaves nothing to show. The 0 of `rooms` does count here, and `size`
// shows nothing because a choice belongs in the list.
test.each([
  ['city: |', 'city: Bern'],
  ['city:|', 'city: Bern'],
  ['city: B|', 'city: Bern'],
  ['{"city": |\n}', '{"city": "Bern"\n}'],
  ['city: Bern|', undefined],
  ['city: | # ours', undefined],
  ['rooms: |', 'rooms: 0'],
  ['since: |', undefined],
  ['size: |', undefined],
])('the value that the schema states shows as ghost text: %j', (text, result) => {
  const asked = request(text, 'yaml')
  const ghost = suggestInline(asked)
  expect(ghost ? replaced(asked.text, ghost.range, ghost.insertText) : undefined).toBe(result)
})

test('an empty body shows what its schema wants', () => {
  const ghost = suggestInline(request('|', 'json'))!
  // `JSON.parse` throws unless the ghost text is a complete document by itself.
  expect(JSON.parse(replaced('', ghost.range, ghost.insertText))).toHaveProperty('name')
  expect(suggestInline({ ...request('|', 'json'), schema: undefined })).toBeNull()
})

test('snippets go with the word before the cursor', () => {
  const snippets = ['pm.test("a", () => {\n  x\n})', 'pm.expect(1)', 'const pm = 1']
  const labels = (text: string) =>
    suggest(request(text, 'javascript', snippets))?.suggestions.map(({ label }) => label)
  // Two snippets begin with the word and the third merely contains it, so that one comes last. A
  // snippet of several lines is labelled with its first.
  expect(labels('pm|')).toEqual(['pm.test("a", () => {', 'pm.expect(1)', 'const pm = 1'])
  // The only one that fits is ghost text.
  expect(labels('pm.e|')).toBeUndefined()
  // Two spaces and the four typed letters put the cursor at column 7. The range is empty there,
  // and just the rest of the snippet is inserted.
  expect(suggestInline(request('  pm.e|', 'javascript', snippets))).toEqual({
    range: { line: 1, column: 7, endLine: 1, endColumn: 7 },
    insertText: 'xpect(1)',
  })
  // Without a word before the cursor no snippet is picked, however many there are.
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
  // The final line break is cut off first, otherwise `split` would give an extra blank line.
  const yaml = dump(document).trimEnd().split('\n')
  const json = JSON.stringify(document, null, 2).split('\n')
  let count = 0
  const chooseAll = (mode: 'yaml' | 'json', marked: string) => {
    const asked = { ...request(marked, mode), schema: openApi }
    const list = suggest(asked)
    // `thenTypes` is left out on purpose: a bracket or quote that it opens would stay open, and
    // the text could not be read.
    for (const { insertText, behindCursor = '' } of list?.suggestions ?? []) {
      // Where a value is to follow, any will do.
      const value = mode === 'json' && insertText.endsWith(':') ? ' 0' : ''
      const result = replaced(asked.text, list!.range, insertText + value + behindCursor)
      const complete = list!.missingComma ? withComma(result, list!.missingComma) : result
      expect(() => (mode === 'yaml' ? load(complete) : JSON.parse(complete)), complete).not.toThrow()
      count++
    }
  }
  yaml.forEach((content, index) => {
    const cursor = { line: index + 1, column: content.length + 1 }
    // The new line gets the indentation that Enter would give at the end of the line above. Line
    // numbers count from 1, the array from 0.
    const indent = smartEnterIndent({ getLineContent: (line) => yaml[line - 1]! }, cursor)!
    chooseAll('yaml', yaml.toSpliced(index + 1, 0, `${' '.repeat(indent)}|`).join('\n'))
  })
  // Starts at 1 and stops before the length, so the new line always lands between the outer
  // braces.
  for (let line = 1; line < json.length; line++)
    chooseAll('json', json.toSpliced(line, 0, '    |').join('\n'))
  // Places without a list are skipped silently, so without this count the test would pass even if
  // nothing were offered anywhere.
  expect(count).toBeGreaterThan(200)
})

/**
 * Each raised digit marks a place where one case below puts its cursor. Tags are declared both as
 * a block and between brackets, so that names are found in either form.
 */
const shop = `openapi: 3.1.0
tags:
  - name: books
  - { name: old tales, description: From before }
paths:
  /a:
    get:
      tags: [a, b]
      security:
        - ¹
      responses:
        ²
        '404':
          content:
            ³
    put:
      tags: [⁴]
    post:
      tags:
        - ⁵
      responses:
        '⁶'
components:
  securitySchemes:
    login:
      type: http
      scheme: ⁹
  schemas:
    A:
      required: [id, ⁷]
      properties:
        id:
          type: integer
          format: ⁸
        name: {}
`

// `login`, `old tales`, `books` and `name` come from the document itself, while `bearer`, `int64`
// and the status codes are known without it. The spaces in the results are exact: ² stands 8 deep,
// so what follows `'200':` begins 10 deep.
test.each([
  ['¹', 'login', '- login: []'],
  ['²', '200', `'200':\n          `],
  ['³', 'application/json', 'application/json:\n              '],
  ['⁴', 'old tales', 'tags: [old tales]'],
  ['⁵', 'books', '- books'],
  ['⁶', '201', `'201':\n          `],
  ['⁷', 'name', 'required: [id, name]'],
  ['⁸', 'int64', 'format: int64'],
  ['⁹', 'bearer', 'scheme: bearer'],
])('at %s, %s is a word of the document or of everybody', (mark, label, expected) => {
  // The other marks must go, or they would be read as content. ¹, ² and ³ are listed singly
  // because their character codes lie apart from the run of ⁴ to ⁹.
  const marked = shop.replace(mark, '|').replace(/[¹²³⁴-⁹]/g, '')
  const asked = { ...request(marked, 'yaml'), schema: metaSchemaOf(shop) }
  const list = suggest(asked)!
  const suggestion = list.suggestions.find((each) => each.label === label)!
  expect(suggestion, list.suggestions.map((each) => each.label).join()).toBeDefined()
  expect(replaced(asked.text, list.range, suggestion.insertText)).toContain(expected)
})
