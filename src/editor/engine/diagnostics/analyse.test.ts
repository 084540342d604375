/*
 * Pins down what analyse reports for YAML and JSON texts: wording, severity and place of syntax
 * faults, findings against a schema, and the edits that mend them. Texts go through analyse as
 * plain strings, and the diagnostics are compared whole or in the fields that matter. Where edits
 * are tested, applyEdits puts them into the text, and the outcome is compared, parsed or analysed
 * again. The schema is a small one written here or the one that metaSchemaOf gives for an OpenAPI
 * text.
 */
import { dump } from 'js-yaml'
import { expect, test } from 'vitest'
import { metaSchemaOf } from '../../openapi-source/meta-schemas'
import { applyEdits } from '../apply-edits'
import { analyse } from './analyse'

/**
 * Flattens each diagnostic to one string. Comparing the whole list then also proves that nothing
 * else was reported.
 */
const syntaxOf = (text: string, mode: 'yaml' | 'json') =>
  analyse({ text, mode, check: 'syntax' }).diagnostics.map(
    ({ line, column, severity, message }) => `${line}:${column} ${severity}: ${message}`,
  )

// Columns are one-based: in "  title: Pets: ours" the second colon is at column 14. The last two
// texts are valid YAML, so they bring warnings, not errors: without a space b:1 is a plain text,
// and a # behind a space begins a comment.
test.each([
  ['info:\n  title: Pets: ours', '2:14 error: A text that holds a colon and a space needs quotes.'],
  [
    'a:\n  - name: id\n    in query\n    x: 1',
    '3:5 error: This line needs a colon and a space after its key: "in query".',
  ],
  ['a:\n  b: 1\n c: 2', '3:2 error: This line is not indented like the lines that it belongs to.'],
  ['a:\n\tb: 1', '2:1 error: Indent with spaces: YAML does not allow a tab here.'],
  [
    'a: "x\nb: 1',
    '1:4 error: The closing quote is missing, or the further lines of this text are not indented.',
  ],
  ['get: 1\nget: 2', '2:1 error: The key "get" stands here twice. Remove or rename one of them.'],
  ['a:\n  b:1', '2:4 warning: Missing space after the mapping colon.'],
  ['a:\n  - $ref: #/a', '2:11 warning: This reference is a comment to YAML.'],
])('YAML %j', (text, message) => expect(syntaxOf(text, 'yaml')).toEqual([message]))

// Near misses of the colon and reference rules: colons in list items, addresses, block texts, a
// quoted key and the further lines of plain and quoted texts.
test('texts with colons inside are no mistakes', () => {
  const text =
    'scopes:\n  - read:pets\n  - https://x.y\nd: |\n  note:this\n"a:b":\nurl:\n  http://x.y\nx: |\n  $ref: #/a\ny: see\n  note:this\nz: "see\n  note:this"'
  expect(syntaxOf(text, 'yaml')).toEqual([])
})

test('what merge keys bring belongs to the mapping', () => {
  // The schema is closed and requires b, so c passes only if the merge is carried out before the
  // check: a leftover << would be refused and b would be missing.
  const closed = { properties: { b: { type: 'integer' } }, required: ['b'], additionalProperties: false }
  const schema = { properties: { x: {}, c: closed } }
  const of = (text: string) => analyse({ text, mode: 'yaml', schema, check: 'schema' }).diagnostics
  expect(of('x: &x {b: 1}\nc: {<<: *x}')).toEqual([])
  expect(of('x: &x {b: no}\nc: {<<: *x}')).toMatchObject([{ line: 2 }])
})

// The place is where the text goes wrong: a missing comma is marked at the next key, a wrong
// bracket at itself, an open text at its opening quote.
test.each([
  ['{"a": 1\n "b": 2}', '2:2 error: A comma is missing before this.'],
  ['{"a": 1,\n}', '2:1 error: JSON does not allow a comma before "}".'],
  ['{"a": [1, 2}', '1:12 error: The bracket that is open here does not end with "}".'],
  ['{"a": "x\n}', '1:7 error: The closing double quote is missing.'],
  ['{"a": tru}', '1:7 error: JSON does not know this word. A text needs double quotes.'],
  ['{} // c', '1:4 error: JSON does not allow comments.'],
])('JSON %j', (text, message) => expect(syntaxOf(text, 'json')).toEqual([message]))

test('a body that nobody has begun is no mistake, nor is a variable in place of a value', () => {
  expect(syntaxOf(' \n', 'json')).toEqual([])
  expect(syntaxOf('{"id": {{id}}, "a": "{{b}}", "c": [{{d}}]}', 'json')).toEqual([])
  // The bare {{id}} is replaced by a 0 and five spaces, the same six characters, so the next key
  // is still found at column 15.
  expect(syntaxOf('{"id": {{id}} "a": 1}', 'json')).toEqual(['1:15 error: A comma is missing before this.'])
})

/**
 * Two members fail oneOf in opposite ways: null fits neither branch of "either", while 5 fits both
 * branches of "one".
 */
const schema = {
  type: 'object',
  required: ['info', 'tags'],
  properties: {
    info: { type: 'object', required: ['title'], properties: { title: { type: 'string' } } },
    tags: {
      type: 'array',
      items: {
        type: 'object',
        required: ['name'],
        properties: { name: { type: 'string' }, kind: { enum: ['a', 'b'] } },
        additionalProperties: false,
      },
    },
    either: { oneOf: [{ type: 'string' }, { type: 'integer' }] },
    one: { oneOf: [{ minimum: 1 }, { maximum: 9 }] },
    some: { minProperties: 1, maxProperties: 2 },
  },
}

test('findings stand on their key or item, with a message and advice', () => {
  const findings = (text: string, mode: 'yaml' | 'json') =>
    analyse({ text, mode, schema, check: 'schema' }).diagnostics.map(
      ({ line, column, endColumn, message, fix }) =>
        `${line}:${column}-${endColumn} ${message} ${fix ?? ''}`.trim(),
    )
  expect(
    findings('info:\n  title: 1\ntags:\n  - name: x\n  - kind: c\n    "x y": 1\none: 5', 'yaml'),
  ).toEqual([
    '2:3-8 Value must be of type string. Change the value of info.title to a string.',
    '5:5-9 Missing required property "name". Add "name" to tags.[1].',
    '6:5-8 Property "x y" is not allowed here. Remove "x y" or rename it to a property declared by the schema.',
    '5:5-9 Value must be one of: a, b. Replace the value with one of the allowed values.',
    '7:1-4 Must match exactly one schema in oneOf.',
  ])
  // A minimum of one entry is worded as "must not be empty" instead of with a number.
  expect(findings('info: {title: a}\ntags: []\nsome: {}', 'yaml')).toEqual(['3:1-5 Value must not be empty.'])
  expect(findings('info: {title: a}\ntags: []\nsome: {a: 1, b: 1, c: 1}', 'yaml')).toEqual([
    '3:1-5 The number of entries must be at most 2.',
  ])
  // What the root lacks is marked just behind its closing brace, what an item lacks at the item's
  // opening brace. The range of a JSON key takes in its quotes: "either" runs from column 3 to 11.
  expect(findings('{\n  "tags": [{}],\n  "either": null\n}', 'json')).toEqual([
    '4:2-3 Missing required property "info". Add "info" to the document root.',
    '2:12-13 Missing required property "name". Add "name" to tags.[0].',
    '3:3-11 Value must be of type string or integer. Change the value of either to a string or integer.',
  ])
})

/**
 * The parameter begins at column 9, behind six spaces and "- ", so further lines of a block
 * parameter need eight spaces to belong to it.
 */
const openApi = (version: string, parameter: string) =>
  `openapi: ${version}\ninfo: { title: A, version: '1' }\npaths:\n  /a/{b}:\n    parameters:\n      - ${parameter}\n`

// A parameter may also be a reference, so one mistake can fail several branches at once. The exact
// lists make sure that complaints of the branches that were not meant stay out.
test.each([
  ['name: b\n        in: path\n        schema: {}', ['Missing required property "required".']],
  ['name: b\n        in: pth\n        schema: {}', ['Value must be one of: path, query, header, cookie.']],
  [
    'name: b\n        in: query\n        schema: { type: strng }',
    ['Value must be one of: array, boolean, integer, number, object, string.'],
  ],
  ['$ref: 1', ['Value must be of type string.']],
  [
    'name: b\n        in: query\n        schema: { required: [a, c, a] }\n        example: 1\n        examples: {}',
    ['"example" and "examples" can\'t stand side by side.', 'This entry stands in the list twice.'],
  ],
])('of several alternatives only the one that was meant is reported: %j', (parameter, messages) => {
  const text = openApi('3.0.3', parameter)
  const { diagnostics } = analyse({ text, mode: 'yaml', schema: metaSchemaOf(text), check: 'schema' })
  expect(diagnostics.map(({ message }) => message)).toEqual(messages)
})

// Each row uses something that its own version allows, such as a list of types in 3.1 or
// querystring in 3.2, so checking against the wrong version would show up as a finding.
test.each([
  openApi('3.0.3', '{ name: b, in: path, required: true, schema: { type: string } }'),
  openApi('3.1.0', '{ name: b, in: path, required: true, schema: { type: [string, "null"] } }'),
  openApi('3.2.0', '{ name: b, in: querystring, content: { text/plain: {} } }'),
  'swagger: "2.0"\ninfo: { title: A, version: "1" }\npaths: {}\ndefinitions: { A: { title: A, maxLength: 1 } }',
])('a sound document has no findings: %j', (text) => {
  const analysis = analyse({ text, mode: 'yaml', schema: metaSchemaOf(text), check: 'schema' })
  // The status matters here: a check that breaks off also has no diagnostics, but says "Validation
  // unavailable".
  expect(analysis).toEqual({ status: 'Checked', diagnostics: [] })
})

// What is put in follows the layout around it: tabs, line ends of \r\n, or everything on one line.
// Null gives way to an empty list, but a text of the wrong type is left alone and gets no edits.
test.each([
  [
    'a sample, indented like the document',
    '{\n\t"tags": []\n}',
    '{\n\t"tags": [],\n\t"info": {\n\t\t"title": "string"\n\t}\n}',
  ],
  ['a member on the line of the others', '{"tags": []}', '{"tags": [], "info": {"title":"string"}}'],
  [
    'a member of an empty object',
    '{\r\n  "info": {},\r\n  "tags": []\r\n}',
    '{\r\n  "info": {\r\n    "title": "string"\r\n  },\r\n  "tags": []\r\n}',
  ],
  ['the right name', '{"info": {"Title": "A"}, "tags": []}', '{"info": {"title": "A"}, "tags": []}'],
  ['an empty list for null', '{"info": {"title": ""}, "tags": null}', '{"info": {"title": ""}, "tags": []}'],
  ['nothing for another value', '{"info": {"title": ""}, "tags": ""}', undefined],
])('Fix puts in %s', (_, text, fixed) => {
  // Only the first finding counts. The defaults turn both no finding and no edits into undefined,
  // which the last row expects.
  const [{ edits } = {}] = analyse({ text, mode: 'json', schema, check: 'schema' }).diagnostics
  expect(edits && applyEdits(text, edits)).toBe(fixed)
})

test.each(['3.0.3', '3.1.0', '3.2.0'])('in %s Fix puts in only what the schema allows there', (openapi) => {
  // Every gap is of another kind: parameters without "in" or "name", security schemes without the
  // members that their type asks for, and a tag without a name.
  const text = JSON.stringify({
    openapi,
    info: { title: 'A', version: '1' },
    paths: {
      '/a': {
        get: {
          parameters: [
            { name: 'x', schema: {} },
            { in: 'query', schema: {} },
          ],
        },
      },
    },
    components: { securitySchemes: { key: { type: 'apiKey' }, web: { type: 'http' } } },
    tags: [{}],
  })
  // The schema is always that of the unedited text, so all results are measured alike.
  const check = (source: string) =>
    analyse({ text: source, mode: 'json', schema: metaSchemaOf(text), check: 'schema' }).diagnostics
  const fixes = check(text).flatMap(({ edits }) => (edits ? [edits] : []))
  // Without this the loop would also pass if no fix were offered at all.
  expect(fixes.length).toBeGreaterThan(4)
  for (const edits of fixes) {
    // Each fix is applied alone to the unedited text, so the other gaps stay open and messages
    // that begin with "Missing" are expected. Any other message means that the fix put in
    // something the schema refuses.
    const messages = check(applyEdits(text, edits)).map(({ message }) => message)
    // A parameter in the path asks for one property more.
    expect(
      messages.filter((message) => !message.startsWith('Missing')),
      edits[0]!.content,
    ).toEqual([])
  }
})

test.each(['3.0.3', '3.1.0'])('in %s a bad name of a component is marked at that name', (version) => {
  const text = `openapi: ${version}\ninfo: { title: A, version: '1' }\npaths: {}\ncomponents:\n  schemas:\n    Pet: {}\n    my pet: {}\n`
  const { diagnostics } = analyse({ text, mode: 'yaml', schema: metaSchemaOf(text), check: 'schema' })
  // The name itself is marked, not the schemas object around it: "my pet" has six characters, from
  // column 5 up to 11.
  expect(diagnostics).toMatchObject([
    { line: 7, column: 5, endColumn: 11, message: 'The name "my pet" is not allowed here.' },
  ])
})

// Draft 4 has a boolean exclusiveMinimum beside minimum, later drafts a number in its own right.
// All rows forbid the value 1 itself, so the text 1 has to fail with the same message.
test.each([
  ['http://json-schema.org/draft-04/schema#', { id: 'http://x.y', minimum: 1, exclusiveMinimum: true }],
  ['http://json-schema.org/draft-06/schema#', { $id: 'http://x.y', exclusiveMinimum: 1 }],
  ['https://json-schema.org/draft/2020-12/schema', { exclusiveMinimum: 1 }],
  ['https://spec.openapis.org/oas/3.1/dialect/base', { exclusiveMinimum: 1, discriminator: {} }],
])('a schema of %s is understood', ($schema, rules) => {
  const { diagnostics } = analyse({ text: '1', mode: 'json', schema: { $schema, ...rules }, check: 'schema' })
  expect(diagnostics).toMatchObject([{ severity: 'error', message: 'Must be > 1.' }])
})

test('a broken schema is one warning', () => {
  // The pattern is no valid regular expression. The value is an object, to which a pattern does
  // not apply, so the warning comes from compiling the schema and not from the value.
  const { diagnostics } = analyse({ text: '{}', mode: 'json', schema: { pattern: '(' }, check: 'schema' })
  expect(diagnostics).toMatchObject([
    { severity: 'warning', message: expect.stringMatching(/^The JSON Schema could not be compiled: /) },
  ])
})

// JavaScript is left to others before anything is read, and a blank JSON body stops at "Syntax
// checked" although a schema check was asked for.
test.each([
  ['x = 1', 'javascript', 'Language diagnostics'],
  ['a: 1', 'yaml', 'Checked'],
  [' \n', 'json', 'Syntax checked'],
] as const)('the status tells what was checked', (text, mode, status) => {
  expect(analyse({ text, mode, schema: {}, check: 'schema' })).toEqual({ status, diagnostics: [] })
})

// Above maxAnalysedLength analyse finds places with entryFinder instead of a model of the whole
// text, and this must lead to the same line.
test.each(['yaml', 'json'] as const)('a long document in %s is checked like a short one', (notation) => {
  // Only entry 5000 is wrong, with a text where a list belongs, so exactly one finding deep inside
  // the text is expected.
  const paths = Object.fromEntries(
    Array.from({ length: 6000 }, (_, at) => [
      `/p${at}`,
      { get: { summary: 'x'.repeat(50), tags: at === 5000 ? 'a' : ['a'] } },
    ]),
  )
  const document = { openapi: '3.1.0', info: { title: 'a', version: '1' }, paths }
  const text = notation === 'json' ? JSON.stringify(document, null, 2) : dump(document)
  expect(text.length).toBeGreaterThan(512_000)
  const { status, diagnostics } = analyse({
    text,
    mode: notation,
    schema: metaSchemaOf(text),
    check: 'schema',
  })
  // The line is compared by its content, as its number differs between the notations.
  expect([
    status,
    diagnostics.map(({ path, line }) => [path.join(' '), text.split('\n')[line - 1]!.trim()]),
  ]).toEqual(['Checked', [['paths /p5000 get tags', notation === 'json' ? '"tags": "a"' : 'tags: a']]])
})

test('what a long document in JSON lacks can be put right, too', () => {
  const get = { summary: 'x'.repeat(50), tags: ['a'] }
  const paths = Object.fromEntries(Array.from({ length: 6000 }, (_, at) => [`/p${at}`, { get }]))
  const document = { openapi: '3.1.0', info: { title: 'a' }, paths: { ...paths, '/last': { get: null } } }
  const text = JSON.stringify(document, null, 2)
  const { diagnostics } = analyse({ text, mode: 'json', schema: metaSchemaOf(text), check: 'schema' })
  // The edits of all findings are applied in one go, so their places must all refer to the same
  // unedited text.
  const edits = diagnostics.flatMap((each) => each.edits ?? [])
  // Parsing the result leaves layout aside. The version may be any text, null has become an empty
  // object, and all other paths must be unchanged.
  expect(JSON.parse(applyEdits(text, edits))).toEqual({
    ...document,
    info: { title: 'a', version: expect.any(String) },
    paths: { ...paths, '/last': { get: {} } },
  })
})

// One mistake could bring several messages. For the reference, YAML reads an empty value that the
// schema refuses too, but findings on a line that already has a warning are dropped.
test.each([
  ['info:\n<<<<<<< HEAD\n  title: a\n=======\n  title: b\n>>>>>>> theirs\n', 2, /^Git has left two versions/],
  ['items:\n  $ref: #/components/schemas/A\n', 2, /^This reference is a comment/],
  // Only the reader of all other tools refuses it.
  ['items: {\n k\n :\n v\n }\n', 3, /./],
])('%j gets one sentence that helps', (text, line, message) => {
  const items = { type: 'object', required: ['$ref'], properties: { $ref: { type: 'string' } } }
  const { diagnostics } = analyse({ text, mode: 'yaml', schema: { properties: { items } }, check: 'schema' })
  expect(diagnostics).toMatchObject([{ line, message: expect.stringMatching(message) }])
})

test('random characters harm nothing', () => {
  // The characters are the same in every run, so a failure can be repeated. As 7919 is odd, each
  // stretch of 65,536 steps meets every UTF-16 code unit once, lone surrogates and control
  // characters included.
  const text = Array.from({ length: 200_000 }, (_, index) =>
    String.fromCharCode((index * 7919) % 65_536),
  ).join('')
  for (const mode of ['yaml', 'json'] as const) {
    // The 200,000 open brackets test deep nesting: analyse has to answer with a diagnostic instead
    // of running out of stack.
    for (const start of ['', '{', '['.repeat(200_000)]) {
      expect(
        analyse({ text: start + text, mode, schema, check: 'schema' }).diagnostics.length,
      ).toBeGreaterThan(0)
    }
  }
})

test('messages speak the notation of the text, and name the versions that exist', () => {
  // Message and advice are joined, so a sentence is found in whichever of the two it stands.
  const adviceOn = (text: string) => {
    const { diagnostics } = analyse({ text, mode: 'yaml', schema: metaSchemaOf(text), check: 'schema' })
    return diagnostics.map(({ message, fix }) => `${message} ${fix}`).join('\n')
  }
  const text = (version: string) =>
    `openapi: ${version}\ninfo: {title: a, version: '1'}\npaths: {}\ntags: pets\n`
  // An unknown version must not end the check: the mistake in tags is still reported beside it.
  const advice = adviceOn(text('4.0.0'))
  expect(advice).toContain('There is no OpenAPI 4.0.0. Write one of the versions that exist: 3.2.0, 3.1.2')
  expect(advice).toContain('Write tags as a list, each entry on a line that begins with "- ".')
  expect(adviceOn(text('3.0.3'))).not.toContain('JSON')
})
