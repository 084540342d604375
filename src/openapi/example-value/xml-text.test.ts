/*
 * Checks the XML that exampleMaker writes through bodyOf. One schema, with a prefix, an attribute,
 * a wrapped and a plain list, a text member and a section, is written out in full and compared
 * sign by sign. A second test takes signs that would end an attribute or a CDATA section too
 * early.
 */
import { expect, test } from 'vitest'
import { exampleMaker } from './example-maker'

const text = { type: 'string' }
const schemas = {
  Book: {
    type: 'object',
    xml: { prefix: 'smp', namespace: 'http://example.com/schema' },
    properties: {
      id: { type: 'integer', xml: { attribute: true } },
      title: { ...text, xml: { prefix: 'smp', namespace: 'http://example.com/schema' } },
      authors: { type: 'array', items: { ...text, xml: { name: 'author' } }, xml: { wrapped: true } },
      tags: { type: 'array', items: text },
      price: {
        type: 'object',
        properties: { unit: { xml: { nodeType: 'attribute' } }, value: { xml: { nodeType: 'text' } } },
      },
      note: { type: 'object', properties: { text: { xml: { nodeType: 'cdata' } } } },
    },
  },
}
const value = {
  id: 7,
  title: 'Salt & <Pepper>',
  authors: ['Anna', 'Ben'],
  tags: ['a', 'b'],
  price: { unit: 'EUR', value: 9 },
  note: { text: 'a < b' },
}
const book = { $ref: '#/components/schemas/Book' }

test('XML has the elements, attributes and namespaces that its schema names', () => {
  const { bodyOf } = exampleMaker({ components: { schemas } })
  expect(
    bodyOf({ schema: book, example: value }, 'application/xml', 'request'),
  ).toBe(`<?xml version="1.0" encoding="UTF-8"?>
<smp:Book xmlns:smp="http://example.com/schema" id="7">
  <smp:title>Salt &amp; &lt;Pepper&gt;</smp:title>
  <authors>
    <author>Anna</author>
    <author>Ben</author>
  </authors>
  <tags>a</tags>
  <tags>b</tags>
  <price unit="EUR">9</price>
  <note><![CDATA[a < b]]></note>
</smp:Book>`)
  // An example that is already a string comes back as it stands, though the schema describes an
  // object. Escaping it would turn its elements into plain text.
  const written = '<book>as it stands</book>'
  expect(bodyOf({ schema: book, example: written }, 'text/xml', 'answer')).toBe(written)
})

test('marks in an attribute or a section do not end it', () => {
  const price = { properties: { unit: { xml: { attribute: true } }, note: { xml: { nodeType: 'cdata' } } } }
  // The note holds "]]>", the end mark of a section. It is cut after "]]", so the first section
  // holds "a[b[0]]" and the next one ">c".
  const example = { unit: '"<&', note: 'a[b[0]]>c' }
  expect(exampleMaker({}).bodyOf({ schema: price, example }, 'text/xml', 'request')).toContain(
    'unit="&quot;&lt;&amp;"><![CDATA[a[b[0]]]]><![CDATA[>c]]>',
  )
})
