/*
 * Pins down how Markdown sections become HTML fragments and how these are joined to one page. The
 * first tests look at the fragments of `renderSections` and at their `isForeign` flag, which
 * decides whether a block must be cleaned by the page. One test takes the fragments on through
 * `joinSections`; the last ones cover text direction and the size limits.
 */
import { expect, test } from 'vitest'
import { joinSections, renderSections } from './render-sections'

test('each section is rendered by itself, with the links that were defined before', () => {
  const html = renderSections([
    { markdown: '[guide]: https://a.test\n\n<!-- open' },
    { id: 'b', markdown: '## B\n\nThe [guide].\n\n[B](#b) `<c>`' },
  ])
  // The link definition renders to nothing but still yields a fragment. The open comment ends with
  // its section, so `## B` is a heading again, and just the first block of that section carries
  // `id`.
  expect(html).toEqual([
    { html: '', isForeign: false },
    { html: '<!-- open', isForeign: true },
    { html: '<h2>B</h2>\n', id: 'b', isForeign: false },
    {
      html: '<p>The <a target="_blank" rel="noopener noreferrer" href="https://a.test">guide</a>.</p>\n',
      isForeign: false,
    },
    { html: '<p><a href="#b">B</a> <code>&lt;c&gt;</code></p>\n', isForeign: false },
  ])
})

// A link with another scheme is reduced to its words and needs no cleaning. Pictures, checkboxes
// and tags of the author's own do.
test.each([
  ['[a](https://a.test/"onclick=1?b&c "t"<") [b](/b) [c](#c)', false],
  [
    '[a](javascript:run()) [b](JavaScript&colon;run()) <vbscript:run()> [d](data:text/html,x) [e](//e.test)',
    false,
  ],
  ['![a](https://a.test/a.png)', true],
  ['- [ ] a', true],
  ['a <b onclick="run()">b</b>', true],
])('%j goes through the page only when it has to', (markdown, isForeign) => {
  const [fragment] = renderSections([{ markdown }])
  expect(fragment!.isForeign).toBe(isForeign)
  if (!isForeign) expect(fragment!.html).not.toMatch(/href="(?!https?:|#)|"onclick/)
})

// The heading of level 4 closes the `div` too, so a section may consist of several of them; the
// count of tags at the end shows that they pair up.
test('headings stay outside of what is drawn late, methods and code have colours', () => {
  const html = joinSections(
    renderSections([
      { id: 'contents', markdown: '## Contents\n- [`GET` `/a`](#operation-a)' },
      { id: 'operation-a', markdown: "### A\n\nGET /a\n\n#### Request\n\n```bash\ncurl --url '<a>'\n```" },
      { id: 'schema-1', markdown: '### Pet\n\n```json\n{"a": 1}\n```' },
    ]),
  )
  expect(html).toContain('<code data-method="GET">GET</code>')
  expect(html).toContain(
    '</nav><h3 id="operation-a">A</h3>\n<div><p class="call"><b data-method="GET">GET</b> /a</p>\n</div><h4>Request</h4>',
  )
  expect(html).toContain('<span class="name">--url</span> <span class="text">&#39;&lt;a&gt;&#39;</span>')
  expect(html).toContain('{<span class="name">&quot;a&quot;</span>: <span class="value">1</span>}')
  expect(html.match(/<div>/g)).toHaveLength(html.match(/<\/div>/g)!.length)
})

test('lists and tables follow the direction of their text', () => {
  const lists = ['- أولاً', '- a', '- `a` string أولاً', '- GET يقرأ\n\n- GET reads أولاً'].map((markdown) => ({
    markdown,
  }))
  // The third list begins with code and counts as a list of names, so it gets no `dir`. In the
  // last, one of two words is from right to left, which is half and earns the mark; in its second
  // item it is one of three, which is too few.
  expect(renderSections(lists).map(({ html }) => html)).toEqual([
    '<ul dir="auto">\n<li>أولاً</li>\n</ul>\n',
    '<ul>\n<li>a</li>\n</ul>\n',
    '<ul>\n<li><code>a</code> string أولاً</li>\n</ul>\n',
    '<ul dir="auto">\n<li><p>&rlm;GET يقرأ</p>\n</li>\n<li><p>GET reads أولاً</p>\n</li>\n</ul>\n',
  ])
})

test('a block that would hold up its reader is refused, a long table of contents is not', () => {
  const code = `\`\`\`\n${'x'.repeat(300_000)}\n\`\`\``
  expect(() => renderSections([{ markdown: code }])).toThrow('docs.export.blockTooLarge')
  // The source is within its limit of 262,144, but each `&` becomes the five characters `&amp;`,
  // so 1,000,000 exceed the 524,288 for HTML.
  expect(() => renderSections([{ markdown: '&'.repeat(200_000) }])).toThrow('docs.export.blockTooLarge')
  // Short enough for both limits: here the lexer itself gives up on the nesting, and its error is
  // turned into the same key.
  expect(() => renderSections([{ markdown: '>'.repeat(9000) }])).toThrow('docs.export.blockTooLarge')
  // 28 characters times 12,000 are 336,000, above the source limit, which the id `contents` lifts.
  const entries = '- [` /pets `](#operation-1)\n'.repeat(12_000)
  expect(renderSections([{ id: 'contents', markdown: entries }])).toHaveLength(1)
})
