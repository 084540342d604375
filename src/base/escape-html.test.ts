/*
 * Checks decoding of numeric and named entities, and that escaping can be undone.
 */
import { expect, test } from 'vitest'
import { escapeHtml, unescapeHtml } from './escape-html'

test('a text in XML means what it says, however its marks are written', () => {
  // One pass decodes each entity once, so `&amp;lt;` stops at `&lt;`; 0x110000 lies past the last
  // code point and stays as written.
  expect(unescapeHtml('&#43;&#x2B;&#x1F600;&amp;lt;&apos;&quot;&own;&#x110000;')).toBe(
    `++😀&lt;'"&own;&#x110000;`,
  )
  const marks = `<a b="c">&amp; 'd'`
  expect(unescapeHtml(escapeHtml(marks))).toBe(marks)
})
