/*
 * Checks how `mergeTexts` joins two edits of one OpenAPI text, and when it hands back both texts
 * to choose from instead. Most cases make `own` and `other` from one small YAML `base` by
 * replacing, cutting or appending pieces. A clash shows in the result as a defined `other`;
 * without one, `text` holds the changes of both. The first table runs each pair in both
 * directions, the later tests pin the clashes and the places where comparing lines alone could
 * mislead.
 */
import { expect, test } from 'vitest'
import { parseSpec } from '../parse-spec'
import { mergeTexts } from './merge-texts'

/**
 * It ends inside `paths`, which the cases rely on: an appended `endpoint(...)` becomes one more
 * path, an unindented `servers:` a new top-level member, and cutting at `  /pets` deletes just
 * that endpoint.
 */
const base = `openapi: 3.1.0
info:
  title: Shop
  version: "1"
tags:
  - name: orders
paths:
  /orders:
    get:
      summary: All orders
      responses:
        "200": { description: ok }
  /pets:
    get:
      # Slow
      summary: All pets
      responses:
        "200": { description: ok }
`
/**
 * Applies the pairs in turn, each to the result of the one before. A string replaces its first
 * occurrence only.
 */
const edit = (...pairs: [string | RegExp, string][]) =>
  pairs.reduce((text, [from, to]) => {
    const next = text.replace(from, to)
    // A pair that finds nothing fails here, so that no case silently compares an unchanged text.
    expect(next).not.toBe(text)
    return next
  }, base)
const endpoint = (path: string) => `  ${path}:\n    get: { responses: { "200": { description: ok } } }\n`
/** Who was first stands last. */
const sameItems = (text: string) => {
  // Both lists become sets, which `toEqual` compares without regard to order. A missing list
  // counts as an empty one.
  const { tags, servers, ...rest } = parseSpec(text).document as Record<'tags' | 'servers', object[]>
  return { ...rest, tags: new Set(tags), servers: new Set(servers) }
}
/** As a formatter would write it: other quotes, another indentation. */
const formatted = base.replaceAll('"', "'").replaceAll(/^ +/gm, (blanks) => blanks.repeat(2))

test.each<[string, string, string, string]>([
  [
    'lines far apart',
    edit(['Shop', 'Our shop']),
    edit(['All pets', 'Pets']),
    edit(['Shop', 'Our shop'], ['All pets', 'Pets']),
  ],
  [
    'the same change of both',
    edit(['Shop', 'Our shop']),
    edit(['Shop', 'Our shop']),
    edit(['Shop', 'Our shop']),
  ],
  [
    'neighbouring lines',
    edit(['Shop', 'Our shop']),
    edit(['"1"', '"2"']),
    edit(['Shop', 'Our shop'], ['"1"', '"2"']),
  ],
  [
    'a new name and a change of what has it',
    edit(['All pets', 'Pets']),
    edit(['/pets', '/animals']),
    edit(['All pets', 'Pets'], ['/pets', '/animals']),
  ],
  [
    'a new name and its neighbour',
    edit(['get:\n      # Slow', 'put:\n      # Slow']),
    edit(['/pets', '/animals']),
    edit(['get:\n      # Slow', 'put:\n      # Slow'], ['/pets', '/animals']),
  ],
  [
    'an endpoint of each at the end',
    base + endpoint('/mine'),
    base + endpoint('/theirs'),
    base + endpoint('/theirs') + endpoint('/mine'),
  ],
  [
    'a tag of each',
    edit(['- name: orders\n', '- name: orders\n  - name: mine\n']),
    edit(['- name: orders\n', '- name: orders\n  - name: theirs\n']),
    edit(['- name: orders\n', '- name: orders\n  - name: theirs\n  - name: mine\n']),
  ],
  [
    'the first servers of each',
    `${base}servers:\n  - url: /mine\n`,
    `${base}servers:\n  - url: /theirs\n`,
    `${base}servers:\n  - url: /theirs\n  - url: /mine\n`,
  ],
  [
    'a text that is written anew',
    edit(['All orders', 'Orders'], ['  /pets:\n', `${endpoint('/mine')}  /pets:\n`]),
    formatted,
    formatted
      .replace('All orders', 'Orders')
      .replace(
        '    /pets:\n',
        "    /mine:\n        get:\n            responses:\n                '200':\n                    description: ok\n    /pets:\n",
      ),
  ],
])('%s come together, whoever was first', (_, own, other, expected) => {
  const merged = mergeTexts(base, own, other)
  // `toEqual` passes over undefined members, so this also demands that no `other` with a value is
  // there.
  expect(merged).toEqual({ text: expected, base: expect.any(String) })
  // With the sides turned, added items may stand in another order and the formatting may be the
  // other's, so only the documents are compared.
  const turned = mergeTexts(base, other, own)
  expect(turned.other).toBeUndefined()
  expect(sameItems(turned.text)).toEqual(sameItems(merged.text))
})

test.each<[string, string, string]>([
  ['one line', edit(['Shop', 'My shop']), edit(['Shop', 'Their shop'])],
  ['the name of an endpoint', edit(['/pets', '/my-pets']), edit(['/pets', '/their-pets'])],
  ['what the other has deleted', edit(['All pets', 'Pets']), base.slice(0, base.indexOf('  /pets'))],
  ['a comment', edit(['# Slow', '# Very slow']), edit(['# Slow', '# Not slow'])],
  ['what was deleted here', base.slice(0, base.indexOf('  /pets')), edit(['All pets', 'Pets'])],
  ['an endpoint of one name', `${base}${endpoint('/new')}`, `${base}${endpoint('/new').replace('ok', 'no')}`],
])('only where both changed %s, both texts are there to choose from', (_, own, other) => {
  // The first line is far from each clash. Its change by the other must reach both texts, so
  // choosing the own one does not lose 3.1.1.
  const far = (text: string) => text.replace('openapi: 3.1.0', 'openapi: 3.1.1')
  const merged = mergeTexts(base, own, far(other))
  expect(merged.text).toBe(far(own))
  expect(merged.other).toBe(far(other))
  // The next change of the file settles nothing of it.
  const next = mergeTexts(merged.base, merged.text, far(other).concat('# end\n'))
  expect(next.other).toBeDefined()
})

test('the same endpoint that both added in other places is asked about, not written twice', () => {
  // The own `/new` stands first in `paths`, the other's last. No lines meet, yet joining them
  // would write the key twice.
  const own = edit(['paths:\n', `paths:\n${endpoint('/new')}`])
  const other = base + endpoint('/new').replace('ok', 'no')
  // Nothing is merged: both texts come back as given, and the old `base` stays the one to compare
  // with.
  expect(mergeTexts(base, own, other)).toEqual({ text: own, other, base })
})

test.each<[string, string, string]>([
  ['written anew has no place for', edit(['# Slow', '# Very slow']), formatted],
  [
    'stands at what the other has deleted',
    formatted.replace(/ +summary: All pets\n/, ''),
    edit(['# Slow', '# Very slow']),
  ],
])('a comment that %s is asked about', (_, own, other) => {
  const merged = mergeTexts(base, own, other)
  // Either text may hold the comment, as long as it is not lost from both.
  expect([merged.text, merged.other].map((text) => text?.includes('# Very slow'))).toContain(true)
  expect(merged.other).toBeDefined()
})

test('a change stays with its endpoint when another one like it comes beside', () => {
  const get = (path: string, text: string) =>
    `  ${path}:\n    get:\n      responses:\n        '200':\n          description: ${text}\n`
  const shop = (title: string, ...paths: string[]) =>
    `openapi: 3.1.0\ninfo:\n  title: ${title}\n  version: '1'\npaths:\n${paths.join('')}`
  // Apart from the path both have the same lines, so a comparison of lines can take the body of
  // one for that of the other.
  const [orders, payments] = [get('/orders', 'Fine'), get('/payments', 'Fine')]
  const [own, other] = [shop('Store', orders, payments), shop('Shop', get('/orders', 'All orders'))]
  const both = shop('Store', get('/orders', 'All orders'), payments)
  // Unlike in the table above, both directions must give the same text, since only one side adds
  // an endpoint.
  expect(mergeTexts(shop('Shop', orders), own, other).text).toBe(both)
  expect(mergeTexts(shop('Shop', orders), other, own).text).toBe(both)
})

test('a change stays with its parameter, whatever else clashes', () => {
  const parameter = (name: string, schema: string) =>
    `        - name: ${name}\n          in: query\n          schema:\n            type: ${schema}\n`
  const shop = (description: string, ...parameters: string[]) =>
    `paths:\n  /pets:\n    get:\n      description: |\n${description}      parameters:\n${parameters.join('')}`
  const text = (...lines: string[]) => lines.map((line) => `        ${line}\n`).join('')
  const [limit, page] = [parameter('limit', 'integer'), parameter('page', 'integer')]
  // `limit` and `page` both end in `type: integer`, so a line added below one would fit below the
  // other as well.
  const was = shop(text('One', 'Two', 'Three'), limit, page)
  // The line break inside the schema puts `minimum` beside `type`, at the same depth. The other
  // deletes `page`, so `minimum: 1` has no place left and must not slip to `limit`.
  const own = shop(text('One', 'Two', 'Drei'), limit, parameter('page', 'integer\n            minimum: 1'))
  const other = shop(text('Eins', 'Two', 'Three'), limit)
  expect(mergeTexts(was, own, other)).toEqual({ text: own, other, base: was })
})

test('a member of JSON that both have added is asked about, not written twice', () => {
  const json = (info: object) => JSON.stringify({ openapi: '3.1.0', info, paths: {} }, null, 2)
  const info = { title: 'Shop', version: '1', contact: { name: 'Ann' } }
  // One description comes first in `info`, the other last, so that the additions are lines apart
  // although they are the same member.
  const [own, other] = [json({ description: 'mine', ...info }), json({ ...info, description: 'theirs' })]
  expect(mergeTexts(json(info), own, other)).toEqual({ text: own, other, base: json(info) })
})
