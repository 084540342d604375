import { expect, test } from 'vitest'
import {
  fillBraces,
  fillJsonBraces,
  halfBraces,
  namesInBraces,
  nestedValues,
  onlyNameInBraces,
} from './names-in-braces'

test.each([
  ['{{a}}/{{ b }}/{{a}}', ['a', 'b']],
  [
    '{{First name}} {{größe}} {{$guid}} {{x-y.z}} {{名前}}',
    ['First name', 'größe', '$guid', 'x-y.z', '名前'],
  ],
  ['{"a":{{n}},"b":{"c":"{{ s }}"}}', ['n', 's']],
  ['{{{a}}} {{}} {{ }} {a} {{a\nb}} {{"a":1}} {{a', ['a']],
])('%j names %j', (text, names) => {
  expect(namesInBraces(text)).toEqual(names)
  const values = new Map(names.map((name, index) => [name, `$&${index}`]))
  expect(namesInBraces(fillBraces(text, (name) => values.get(name)))).toEqual([])
  expect(fillBraces(text, () => undefined)).toBe(text)
})

test.each([
  ['{{a}}', 'a'],
  [' {{ a b }}\n', 'a b'],
  ['{{a}}{{b}}', undefined],
  ['x{{a}}', undefined],
  ['', undefined],
])('%j is the name %j and nothing else', (text, name) => expect(onlyNameInBraces(text)).toBe(name))

test.each([
  ['{"a": {{a}}, "b": "x {{ a }}"}', '{"a": <a>, "b": "x (a)"}'],
  [String.raw`["\"{{a}}", {{a}}, "\\", {{a}}]`, String.raw`["\"(a)", <a>, "\\", <a>]`],
  ['{"a": "{{a}},\n"b": {{a}}}', '{"a": "(a),\n"b": <a>}'],
])('in %j a name is a piece of a text or a value', (json, filled) => {
  expect(
    fillJsonBraces(
      json,
      (name) => `(${name})`,
      (name) => `<${name}>`,
    ),
  ).toBe(filled)
})

test('a value may hold names; a circle is an error that shows the way round', () => {
  const values: Record<string, string> = {
    url: '{{scheme}}://{{host}}/{{missing}}',
    scheme: 'https',
    host: '{{ region }}.example',
    region: 'eu',
    a: '{{b}}',
    b: 'x{{c}}',
    c: '{{ b }}',
  }
  const valueFor = nestedValues((name) => values[name])
  expect(fillBraces('{{url}}', valueFor)).toBe('https://eu.example/{{missing}}')
  expect(() => valueFor('a')).toThrow('The variable b leads back to itself: {{b}} → {{c}} → {{b}}.')
})

test('a few names that stand for each other many times take neither time nor memory', () => {
  const doubled = (last: string) =>
    nestedValues((name) => (name === '60' ? last : `{{${Number(name) + 1}}}{{${Number(name) + 1}}}`))
  expect(doubled('')('0')).toBe('')
  expect(() => doubled('x')('0')).toThrow('too long')
})

test('braces without an end are read in no time', () => {
  const started = performance.now()
  namesInBraces('{{a '.repeat(200_000))
  namesInBraces(`{{${' '.repeat(1_000_000)}`)
  expect(performance.now() - started).toBeLessThan(1000)
})

test('half a name is found where it was typed, and no whole one, template or style is taken for it', () => {
  const found = ['{{who}', '[{"value":"{{who","enabled":true}]', '/pets/{{who'].map(halfBraces)
  expect(found).toEqual(['{{who}', '{{who', '{{who'])
  const whole = ['{{who}}', '{{ user | upper }}', '{{#if a}}\n{{/if}}', 'style={{color:"red"}}', '{{{raw}}}']
  expect(whole.map(halfBraces).filter(Boolean)).toEqual([])
})
