/*
 * Checks that a patch to a document changes just the lines it has to and leaves comments, quotes,
 * digits and layout alone. Most tables give operations and the expected line difference; later
 * ones compare whole texts, where line ends and the start of the text matter. Aliases get a
 * fixture of their own, since a change at an anchor must not leak to the places that name it.
 */
import { expect, test } from 'vitest'
import { type PatchOperation, patchText } from './patch-text'

/**
 * The layout is unusual on purpose of the checks: four blanks per level, dashes level with their
 * key, an unquoted 200 as a key, and a limit that a JavaScript number can't hold exactly.
 */
const yaml = `# Pets, by hand
openapi: '3.1.0'   # quoted
info: {title: Pets, version: 1.0}

paths:
    /pets:
        # All of them
        get:
            responses:
                200:
                    description: ok   # fine
                default:
                    description: 'failed'
            x-limit: 9223372036854775807

        # One more
        post:
            tags: [a, b]
            parameters:
            -   name: q
                in: query # always
            -   $ref: '#/components/parameters/Page'
`

/**
 * Mixes members on one line with members on lines of their own, so new parts have both styles to
 * follow.
 */
const json = `{
    "openapi": "3.1.0", "info": {"title": "Pets"},
    "paths": {
        "/pets": {
            "get": { "summary": "All",
                     "tags": ["a", "b"], "x-limit": 9223372036854775807 },
            "put": {}
        }
    }
}
`

/** What stands between the first and the last line that differ, as "- old" and "+ new". */
function difference(before: string, after: string): string {
  // Equal lines between two changes are not matched up: they appear once as old and once as new.
  const old = before.split('\n')
  const now = after.split('\n')
  // Testing the length of `old` is enough. If `now` runs out first, its undefined entry equals no
  // line; if both run out together, the length ends the loop.
  while (old.length > 0 && old[0] === now[0]) {
    old.shift()
    now.shift()
  }
  // Works on what the first loop left, so no line is counted twice: "a, a" against "a" leaves one
  // "- a".
  while (old.length > 0 && old.at(-1) === now.at(-1)) {
    old.pop()
    now.pop()
  }
  return [...old.map((line) => `- ${line}\n`), ...now.map((line) => `+ ${line}\n`)].join('')
}

// Positions count in the list as the earlier operations left it: once "id" is added at 0, "q"
// stands at 1 and the `$ref` at 2. The odd `-${' '}` spells out the trailing blank that a removed
// empty line gets.
test.each<[string, PatchOperation[], string]>([
  [
    'a text keeps its quotes and the comment beside it',
    [{ op: 'replace', path: ['openapi'], value: '3.2.0' }],
    `
- openapi: '3.1.0'   # quoted
+ openapi: '3.2.0'   # quoted
`,
  ],
  [
    'an unquoted number is found by its name',
    [{ op: 'replace', path: ['paths', '/pets', 'get', 'responses', '200', 'description'], value: 'a: b' }],
    `
-                     description: ok   # fine
+                     description: 'a: b'   # fine
`,
  ],
  [
    'a new member looks like its neighbours',
    [
      {
        op: 'add',
        path: ['paths', '/pets', 'get', 'responses', '404'],
        value: { content: { 'a/b': [{ 1: '1' }, 2], c: ['1', 2] } },
      },
    ],
    `
+                 404:
+                     content:
+                         a/b:
+                         - '1': '1'
+                         - 2
+                         c: ['1', 2]
`,
  ],
  [
    'brackets stay brackets',
    [
      { op: 'add', path: ['info', 'contact'], value: { name: 'x, y', tags: [] } },
      { op: 'remove', path: ['info', 'title'] },
    ],
    `
- info: {title: Pets, version: 1.0}
+ info: {version: 1.0, contact: {name: 'x, y', tags: []}}
`,
  ],
  [
    'a member takes the comments above it along when it goes',
    [{ op: 'remove', path: ['paths', '/pets', 'post'] }],
    `
-         # One more
-         post:
-             tags: [a, b]
-             parameters:
-             -   name: q
-                 in: query # always
-             -   $ref: '#/components/parameters/Page'
-${' '}
`,
  ],
  [
    'items come, change and go',
    [
      { op: 'add', path: ['paths', '/pets', 'post', 'parameters', 0], value: { name: 'id', in: 'path' } },
      { op: 'replace', path: ['paths', '/pets', 'post', 'parameters', 1, 'name'], value: 'query' },
      { op: 'remove', path: ['paths', '/pets', 'post', 'parameters', 2] },
    ],
    `
-             -   name: q
-                 in: query # always
-             -   $ref: '#/components/parameters/Page'
+             -   name: id
+                 in: path
+             -   name: query
+                 in: query # always
`,
  ],
])('YAML: %s', (_, operations, expected) => {
  // The expected templates begin with a line break for legibility, hence the one put in front
  // here.
  expect(`\n${difference(yaml, patchText(yaml, operations, 'yaml'))}`).toBe(expected)
  // The same patch on Windows line ends must give the same text with Windows line ends, new lines
  // included.
  const windows = yaml.replaceAll('\n', '\r\n')
  expect(patchText(windows, operations, 'yaml')).toBe(
    patchText(yaml, operations, 'yaml').replaceAll('\n', '\r\n'),
  )
})

// In the first row, removing item 1 leaves "a", and "-" then appends "c" behind it. In the second,
// 2 ** 63 is the number that 9223372036854775807 becomes when parsed, so the digits already in the
// text are used again.
test.each<[string, PatchOperation[], string]>([
  [
    'items on one line stay there, and digits stay as they are',
    [
      { op: 'remove', path: ['paths', '/pets', 'get', 'tags', 1] },
      { op: 'add', path: ['paths', '/pets', 'get', 'tags', '-'], value: 'c' },
      { op: 'replace', path: ['paths', '/pets', 'get', 'summary'], value: '"Every" one' },
    ],
    `
-             "get": { "summary": "All",
-                      "tags": ["a", "b"], "x-limit": 9223372036854775807 },
+             "get": { "summary": "\\"Every\\" one",
+                      "tags": ["a", "c"], "x-limit": 9223372036854775807 },
`,
  ],
  [
    'a new member is laid out in lines, and a number beyond 2^53 spelled as elsewhere',
    [
      { op: 'add', path: ['paths', '/pets', 'post'], value: { 'x-limit': 2 ** 63, tags: [{}] } },
      { op: 'remove', path: ['paths', '/pets', 'put'] },
    ],
    `
-             "put": {}
+             "post": {
+                 "x-limit": 9223372036854775807,
+                 "tags": [
+                     {}
+                 ]
+             }
`,
  ],
])('JSON: %s', (_, operations, expected) => {
  expect(`\n${difference(json, patchText(json, operations, 'json'))}`).toBe(expected)
})

/**
 * `std` is named both as a value and by a merge key; `none` is anchored inside an operation that
 * can be removed while `put` still needs it.
 */
const shared = `x-common: &std
  description: Standard # ours
paths:
  /a:
    get:
      200: *std
      300: &none {description: None}
    put: {300: *none}
  /b:
    <<: *std # as all
    summary: "B" # its own
`

// An alias is written out where its value would otherwise change or lose its anchor. Changing
// `x-common` therefore touches both "/a" and "/b", and the difference spans the unchanged lines
// between them. In the last row the merge brought in nothing but `description`, so its line goes
// completely, while the path's own summary stays.
test.each<[string, PatchOperation, string]>([
  [
    'an alias gives way to what it stood for',
    { op: 'replace', path: ['paths', '/a', 'get', '200', 'description'], value: 'New' },
    `
-       200: *std
+       200:
+         description: New
`,
  ],
  [
    'a changed anchor leaves the places that named it as they were',
    { op: 'replace', path: ['x-common', 'description'], value: 'New' },
    `
-   description: Standard # ours
- paths:
-   /a:
-     get:
-       200: *std
-       300: &none {description: None}
-     put: {300: *none}
-   /b:
-     <<: *std # as all
+   description: New # ours
+ paths:
+   /a:
+     get:
+       200:
+         description: Standard
+       300: &none {description: None}
+     put: {300: *none}
+   /b:
+     description: Standard # as all
`,
  ],
  [
    'so does one that goes',
    { op: 'remove', path: ['paths', '/a', 'get'] },
    `
-     get:
-       200: *std
-       300: &none {description: None}
-     put: {300: *none}
+     put: {300: {description: None}}
`,
  ],
  [
    'what a merge key brought in goes alone',
    { op: 'remove', path: ['paths', '/b', 'description'] },
    `
-     <<: *std # as all
`,
  ],
])('aliases: %s', (_, operation, expected) => {
  expect(`\n${difference(shared, patchText(shared, [operation], 'yaml'))}`).toBe(expected)
})

// Rows are the text before, the operations and the text after. Operations are first applied to the
// document and the text is updated once, from the final result: so removing "404" and adding "4XX"
// with an equal value keeps the old lines and their comment. An empty path stands for the whole
// document, which a text of mere comments doesn't have yet. In the last row `a` moves behind `b`,
// so `b` must spell out the value that it took from the anchor.
test.each<[string, PatchOperation[], string]>([
  ['{"a":1,"b":[]}', [{ op: 'add', path: ['b', 0], value: { c: [1, 2] } }], '{"a":1,"b":[{"c":[1,2]}]}'],
  ['{"a": 1}\n', [{ op: 'add', path: ['b'], value: 'x' }], '{"a": 1, "b": "x"}\n'],
  ['a: [1, 2]\n', [{ op: 'replace', path: ['a', 1], value: 3 }], 'a: [1, 3]\n'],
  [
    '# nothing yet',
    [{ op: 'add', path: [], value: { openapi: '3.2.0' } }],
    '# nothing yet\nopenapi: 3.2.0\n',
  ],
  ['\uFEFF---\na: 1\n...\n', [{ op: 'add', path: ['b'], value: 2 }], '\uFEFF---\na: 1\nb: 2\n...\n'],
  ['\uFEFFa: 1\nb: 2', [{ op: 'remove', path: ['a'] }], '\uFEFFb: 2'],
  ['a: 1\n', [{ op: 'add', path: ['__proto__'], value: { x: 1 } }], 'a: 1\n__proto__:\n  x: 1\n'],
  [
    'a: |+\n  x\n\nb: 1\n',
    [{ op: 'replace', path: ['b'], value: 'y\nz' }],
    'a: |+\n  x\n\nb: |-\n  y\n  z\n',
  ],
  // Blank lines below a "|+" text are part of it.
  ['a: |+ # c\n  x\n\nb: 1\n\nc: 2\n', [{ op: 'remove', path: ['b'] }], 'a: |+ # c\n  x\n\nc: 2\n'],
  ['a:\n  b: >+\n    x\n\n  c: 1', [{ op: 'remove', path: ['a', 'c'] }], 'a:\n  b: >+\n    x\n\n'],
  [
    'default: {a: 1}\n404: # gone\n  a: 2\n500: {a: 1}\n',
    [
      { op: 'remove', path: ['404'] },
      { op: 'add', path: ['4XX'], value: { a: 2 } },
    ],
    'default: {a: 1}\n4XX: # gone\n  a: 2\n500: {a: 1}\n',
  ],
  // YAML writers give long names a line of their own.
  [
    '# one\n? a\n: b: 1 # x\n  c: 2\n# two\nd: 3\n',
    [
      { op: 'remove', path: ['a', 'c'] },
      { op: 'remove', path: ['d'] },
    ],
    '# one\n? a\n: b: 1 # x\n',
  ],
  [
    '? a\n: b: 1 # x\nd: 3\n',
    [
      { op: 'remove', path: ['a'] },
      { op: 'add', path: ['e'], value: { b: 1 } },
    ],
    'd: 3\n? e\n: b: 1 # x\n',
  ],
  ['a: {? "b}" : &c "}", d: 1}', [{ op: 'remove', path: ['a', 'd'] }], 'a: {? "b}" : &c "}"}'],
  // An item in brackets may be a pair without braces.
  ['a: [b: [], c: 1]', [{ op: 'add', path: ['a', 0, 'd'], value: [] }], 'a: [{b: [], d: []}, c: 1]'],
  // No alias may come to stand above its anchor.
  [
    'a: &one {x: 1}\nb: {x: *one}\n',
    [
      { op: 'remove', path: ['a'] },
      { op: 'add', path: ['a'], value: { x: 1 } },
    ],
    'b: {x: {x: 1}}\na: &one {x: 1}\n',
  ],
])('%j becomes %j', (before, operations, after) => {
  // Even the rows written in JSON pass "yaml": that argument merely skips the check for an opening
  // bracket.
  expect(patchText(before, operations, 'yaml')).toBe(after)
})

// Every case has to throw; the path in the message ends at the first step that has no match.
test('a patch that does not fit changes nothing and says where', () => {
  expect(() =>
    patchText(yaml, [{ op: 'replace', path: ['info', 'contact', 'name'], value: 1 }], 'yaml'),
  ).toThrow('The document has nothing at info > contact.')
  // Position 1 is just past the end of a one-item list, which "add" accepts but "remove" doesn't.
  expect(() => patchText('a: [1]', [{ op: 'remove', path: ['a', 1] }], 'yaml')).toThrow('nothing at a > 1.')
  // The format is checked even when there is nothing to apply.
  expect(() => patchText(yaml, [], 'json')).toThrow('The text to change is not JSON.')
  const unfinished = 'a:\n  - b:\n      - \n  - c: 1\n'
  expect(() => patchText(unfinished, [{ op: 'add', path: ['a', 0], value: 1 }], 'yaml')).toThrow('by hand')
})

// "Pets" would need no quotes in YAML; it gets them because the old value had them.
test('a text in double quotes stays in them', () => {
  const text = 'title: "Shop"\nversion: 1\n'
  const renamed = patchText(text, [{ op: 'replace', path: ['title'], value: 'Pets' }], 'yaml')
  expect(renamed).toBe('title: "Pets"\nversion: 1\n')
})
