/*
 * Checks formatYaml against one long before-and-after pair, a table of small inputs, a text with
 * mistakes and 500 generated documents. Values are compared through the `yaml` package and not the
 * project's own reader, so a misreading can't cancel itself out. The generator starts from a fixed
 * seed, so a failing round returns on the next run, with its source text as the message.
 */
import { expect, test } from 'vitest'
import { parseDocument } from 'yaml'
import { formatYaml } from './format'

const messy = `# Licence: MIT

# The pets
openapi:   3.1.0   # the version
info:
    title: "Pets"
    version: 1.0
    description: |
        Says
        returns: null
          and more
    x-none: ~
base: &base
    type: integer
    maximum: 9223372036854775807

derived:
    <<: *base
    format: int64
tags: [a, b,   # about b
  c] # about all
list:
- plain text
  goes on
- in: query   # where
  name: "404"
  # last in the list
responses:
  200: {description: "ok: yes", x: [ ]}
  '404':
    description: >-
      folded
      text


  # after all
`

/**
 * The comment behind the closing bracket of `tags` moves up to the key, because a block list has
 * no bracket to carry it. '404' needs its quotes to stay a string, and 'ok: yes' because colon and
 * space would start a mapping.
 */
const neat = `# Licence: MIT

# The pets
openapi: 3.1.0 # the version
info:
  title: Pets
  version: 1.0
  description: |
    Says
    returns: null
      and more
  x-none:
base: &base
  type: integer
  maximum: 9223372036854775807

derived:
  <<: *base
  format: int64
tags: # about all
  - a
  - b # about b
  - c
list:
  - plain text goes on
  - in: query # where
    name: '404'
    # last in the list
responses:
  200:
    description: 'ok: yes'
    x: []
  '404':
    description: >-
      folded
      text

  # after all
`

test('a document is laid out afresh and loses nothing', () => {
  expect(formatYaml(messy)).toBe(neat)
  expect(formatYaml(neat)).toBe(neat)
  expect(meaningOf(neat)).toBe(meaningOf(messy))
})

// `|+` ends in two line breaks although its source had no last one: both belong to the value, so
// trimming one would change it. Several documents, lone comments and blank texts come back as they
// are.
test.each([
  ['line ends', 'a:   1\r\nb: {c: 2}\r\n', 'a: 1\r\nb:\r\n  c: 2\r\n'],
  ['a missing last line break', 'a:   1', 'a: 1'],
  ['last line breaks that belong to a text', 'a: "x\\n\\n"', 'a: |+\n  x\n\n'],
  ['words that other readers take for truth values', "a: yes\nb: 'no'", "a: yes\nb: 'no'"],
  [
    'JSON',
    '{"n":9223372036854775807,"a":[1]}\n',
    '{\n  "n": 9223372036854775807,\n  "a": [\n    1\n  ]\n}\n',
  ],
  ['JSON with a mistake', '{"a":1,}', '{\n  "a": 1,\n}'],
  [
    'texts in quotes that JSON does not know',
    `{"openapi": '3.1.0', "info": {"title": 'Pets {beta}, v2'}}`,
    `openapi: 3.1.0\ninfo:\n  title: Pets {beta}, v2`,
  ],
  ['what reads as nothing', `{"a": 'b {c}'  "d"}`, `{"a": 'b {c}'  "d"}`],
  ['several documents', 'a:   1\n---\nb: 2\n', 'a:   1\n---\nb: 2\n'],
  ['only comments', '  # a\n', '  # a\n'],
  ['nothing', ' \n', ' \n'],
])('keeps %s', (_, text, formatted) => expect(formatYaml(text)).toBe(formatted))

// The quote left open on the last line makes the text unreadable, so tidyLines takes over.
// `title:Pets` gains its space, while `note:this` is content of a text in both places and keeps
// its spelling.
test('a text with a mistake is only tidied', () => {
  const text = `info:
  title:Pets
  url:   http://x.y   # ours
tags:
- name: a
  text: |
   note:this
    # no comment
    # a comment
- b: see
    note:this
x: "open
`
  expect(formatYaml(text)).toBe(`info:
  title: Pets
  url: http://x.y   # ours
tags:
  - name: a
    text: |
     note:this
      # no comment
      # a comment
  - b: see
      note:this
x: "open
`)
})

/** Read by a parser that is not ours. */
function meaningOf(text: string): string {
  const document = parseDocument(text, { merge: true, logLevel: 'silent' })
  // parseDocument collects errors instead of throwing them, so without this line a broken output
  // would be compared like a whole one.
  if (document.errors.length > 0) throw document.errors[0]
  return JSON.stringify(document.toJS())
}

test('any document keeps its value and its comments, and a second run changes nothing', () => {
  let seed = 5
  const random = (limit: number) => {
    // The mask keeps the state non-negative, and the shift drops the low bits, which repeat
    // soonest. Seed 5 becomes 1222621274, shifted 4775864, and modulo 3 leaves 2, so the first
    // document is a mapping.
    seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff
    return (seed >> 8) % limit
  }
  const one = <Value>(...values: Value[]): Value => values[random(values.length)]!
  let comments = 0
  const comment = () => (random(4) === 0 ? ` # c${++comments}: "x"` : '')
  // Both templates are evaluated before `one` picks, so the numbers can have gaps but no number
  // occurs twice.
  const lineComment = (pad: string) =>
    one('', '', '', '\n', `${pad}# c${++comments}\n`, `\n${pad}  # c${++comments}\n\n`)
  const scalar = () =>
    one(
      '1.0',
      '0x1F',
      '9223372036854775807',
      'null',
      '~',
      'yes',
      '2001-01-01',
      'two words',
      '"a: b"',
      "'#'",
      '"\\t\\n"',
      '[a, {b: c}]',
      '{}',
    )
  const block = (pad: string) =>
    `${one('|', '>', '|-', '>+', '|2')}${comment()}\n${pad}  ${one('x: null', '# text', 'a  b')}\n${one('', '\n', `${pad}   deeper\n`)}`

  const value = (pad: string, depth: number): string => {
    // Past depth 3 just scalars and block texts are left, which ends the recursion.
    const kind = depth > 3 ? random(2) : random(5)
    if (kind === 0) return ` ${scalar()}${comment()}\n`
    if (kind === 1) return ` ${block(pad)}`
    return `${comment()}\n${collection(pad + ' '.repeat(1 + random(4)), depth + 1)}`
  }
  const collection = (pad: string, depth: number): string => {
    const isList = random(3) === 0
    const entries = Array.from({ length: 1 + random(4) }, (_, index) => {
      // The index keeps the keys of a mapping distinct; the parser reports duplicates as errors.
      const start = isList ? '-' : `${one(`k${index}`, `"q${index}"`, `20${index}`)}:`
      return `${lineComment(pad)}${pad}${start}${value(pad, depth)}`
    })
    return entries.join('')
  }

  for (let round = 0; round < 500; round++) {
    const text = collection('', 0)
    const formatted = formatYaml(text)
    expect(meaningOf(formatted), text).toBe(meaningOf(text))
    expect(formatYaml(formatted), text).toBe(formatted)
    // Sorted, because a comment may move to another place. The optional tail reveals one that was
    // cut short.
    const commentsOf = (source: string) => source.match(/# c\d+(?:: "x")?/g)?.sort()
    expect(commentsOf(formatted), text).toEqual(commentsOf(text))
  }
})
