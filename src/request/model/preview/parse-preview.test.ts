import { expect, test } from 'vitest'
import { indentJson } from './json-text'
import { parsePreviewContent } from './parse-preview'
import { childrenOf, type PreviewNode, pathOf } from './preview-nodes'

/** A tree as lines that can be read. */
const lines = (nodes: readonly PreviewNode[]): string[] =>
  nodes.flatMap((node) => [
    `${pathOf(node)} ${node.kind}${node.value && ` ${node.value}`}`,
    ...lines(childrenOf(node)),
  ])
const shown = (content: string) => {
  const { format, nodes, error } = parsePreviewContent(content)
  return [format, ...(error ? [error] : lines(nodes))]
}

test.each([
  ['42', ['json', 'root number 42']],
  ['{}', ['json', 'root object']],
  ['{"b":1,"10":2,"2":3}', ['json', 'root.b number 1', 'root.10 number 2', 'root.2 number 3']],
  [
    '[9007199254740993,1.10,-1e400]',
    ['json', 'root[0] number 9007199254740993', 'root[1] number 1.10', 'root[2] number -1e400'],
  ],
  [
    '{"a":{"a":[null]},"__proto__":"\\u00e9\\"","a":true}',
    ['json', 'root.a boolean true', 'root.__proto__ string é"'],
  ],
  [
    'id: 9007199254740993\nwhen: 2020-01-02\non: yes',
    ['yaml', 'root.id number 9007199254740993', 'root.when string 2020-01-02', 'root.on string yes'],
  ],
  ['a: &a\n  - *a\nb: 1', ['yaml', 'root.a array', 'root.a[0] string [Circular]', 'root.b number 1']],
  ['a: 1\nb: 2\nand then\nsome text', ['unknown', 'Unknown content type']],
  ['<?xml version="1.0"?><html/>', ['xml', 'html element']],
  [
    '<a id="1">x<b/> <b>&#65;</b><![CDATA[<]]></a>',
    [
      'xml',
      'a element',
      'a.@id attribute 1',
      'a.#text[0] text x',
      'a.b[0] element',
      'a.b[1] element',
      'a.b[1].#text[0] text A',
      'a.#text[1] text <',
    ],
  ],
  [
    '<größe 単位="m">&#zz; & 5</größe>',
    ['xml', 'größe element', 'größe.@単位 attribute m', 'größe.#text[0] text &#zz; & 5'],
  ],
  ['<a><b></a>', ['xml', 'Malformed XML: closing tag mismatch, expected </b> but got </a>']],
  ['<a x=1/>', ['xml', 'Malformed XML attribute value on "x"']],
  ['<a>&nbsp;</a>', ['xml', 'Unknown XML entity: &nbsp;']],
  [
    '<?xml version="1.0"?><!DOCTYPE a [<!ENTITY b "c">]><a>&b;</a>',
    ['xml', 'DOCTYPE declarations are not supported for security reasons'],
  ],
  ['  ', ['unknown', 'Content is empty']],
])('%s', (content, expected) => expect(shown(content)).toEqual(expected))

test.each([
  [
    '{"a":[1.10,{}],"b":"\\u00e9, \\"[\\"","c":[ ]}',
    '{\n  "a": [\n    1.10,\n    {}\n  ],\n  "b": "é, \\"[\\"",\n  "c": []\n}',
  ],
  ['[12345678901234567890]', '[\n  12345678901234567890\n]'],
  ['{"a":1', '{"a":1'],
  ['"a"', '"a"'],
])('%s is laid out', (text, expected) => expect(indentJson(text)).toBe(expected))

test('brackets without end are not laid out', () => {
  const text = '['.repeat(100_000) + ']'.repeat(100_000)
  expect(indentJson(text)).toBe(text)
})
