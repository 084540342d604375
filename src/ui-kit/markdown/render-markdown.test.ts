// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { processorTime } from '../../base/test/processor-time'
import { renderMarkdown } from './render-markdown'

// The rows without "<", "[" or a code fence, such as emphasis and the table, skip the cleaning and
// show the parser's own output. The others pass through it: that is why the code has no language
// class and the task's box has a label.
test.each([
  ['emphasis', 'A **big** _dog_ ~~cat~~', '<p>A <strong>big</strong> <em>dog</em> <del>cat</del></p>\n'],
  ['a placeholder', 'Send it to <petId>.', '<p>Send it to &lt;petId&gt;.</p>\n'],
  ['formatting tags', '<p>One<br>two</p>', '<p>One<br>two</p>'],
  [
    'a task list',
    '- [x] done',
    '<ul>\n<li><input checked="" disabled="" type="checkbox" aria-label="done"> done</li>\n</ul>\n',
  ],
  [
    'a tip',
    '> [!WARNING]\n> Deletes *all*.',
    '<blockquote data-tip="warning"><p>Deletes <em>all</em>.</p>\n</blockquote>',
  ],
  [
    'a table',
    '| a | b |\n|--|:-:|\n| 1 | 2 |',
    '<table>\n<thead>\n<tr>\n<th>a</th>\n<th align="center">b</th>\n</tr>\n</thead>\n<tbody><tr>\n<td>1</td>\n<td align="center">2</td>\n</tr>\n</tbody></table>\n',
  ],
  ['code', '```json\n{"a": "<b>"}\n```', '<pre><code>{"a": "&lt;b&gt;"}\n</code></pre>\n'],
])('%s', (_, markdown, html) => {
  expect(renderMarkdown(markdown)).toBe(html)
})

test.each([
  ['https://a.test/x?y=1', true],
  ['http://a.test', true],
  ['mailto:me@a.test', true],
  ['docs/intro.html', false],
  ['/docs', false],
  ['#pets', true],
  ['javascript:alert(1)', false],
  ['JaVaScRiPt:alert(1)', false],
  ['java&#10;script:alert(1)', false],
  ['data:text/html,<b>x</b>', false],
  ['vbscript:x', false],
  ['file:///etc/passwd', false],
  ['korrindal:open', false],
])('a link to %s works: %s', (address, works) => {
  // Each address is tried as a Markdown link and as raw HTML, since both must end the same way.
  // Relative addresses fail because there is no page for them to be relative to; "#pets" stays, as
  // it leads to a heading.
  for (const text of [`[x](<${address}>)`, `<a href="${address}">x</a>`]) {
    const page = document.createElement('div')
    page.innerHTML = renderMarkdown(text)
    // A text that leaves no link at all counts as one that doesn't work.
    expect(page.querySelector('a')?.hasAttribute('href') ?? false).toBe(works)
    // The words have to stay even where the address goes.
    expect(page.textContent?.trim()).toContain('x')
  }
})

// None of these sources is left as a full address: "plan.png" and "//a.test/b.png" need a page
// beside them, and the cleaning drops "file:". The words are inserted as text, so an escaped "<b>"
// in them stays escaped.
test.each([
  ['![The *plan*](plan.png) of it', '<p><i>The plan</i> of it</p>\n'],
  ['<img src="//a.test/b.png" alt="&lt;b&gt;"> <b>c</b>', '<p><i>&lt;b&gt;</i> <b>c</b></p>\n'],
  ['[![Build](file:///a.svg)](#a)', '<p><a href="#a"><i>Build</i></a></p>\n'],
])('a picture that is not there leaves its words: %s', (markdown, html) => {
  expect(renderMarkdown(markdown)).toBe(html)
})

test.each([
  '<script>run()</script>',
  '<img src=x onerror="run()">',
  '<svg onload="run()"><script>run()</script></svg>',
  '<math><mtext><table><mglyph><style><img src=x onerror=run()></style></mglyph></table></mtext></math>',
  '<b onclick="run()" style="position:fixed" class="kr-dialog" id="root">x</b>',
  '<iframe src="javascript:run()"></iframe><form action="/"><button>x</button></form>',
  '<details open ontoggle="run()">x</details>',
  '<kr-slot>0</kr-slot>',
  '<!--><img src=x onerror="run()">-->',
  '[x](https://a.test "\\" onmouseover=run()")',
  '$\\href{javascript:run()}{x}$ `<img src=x onerror="run()">`',
])('%s does nothing', async (text) => {
  const run = vi.fn()
  // Inline handlers look up `run` on the window, so one that survived would call this mock.
  Object.assign(window, { run })
  const page = document.createElement('div')
  document.body.append(page)
  for (const math of [false, true]) {
    page.innerHTML = renderMarkdown(text, { math, codeHighlight: true })
    // A list of what is allowed, so that any attribute not thought of fails too, "class", "id" and
    // "style" among them.
    const allowed =
      /^(align|alt|data-tip|dir|disabled|href|loading|open|referrerpolicy|rel|src|target|title|type)$/
    // KaTeX's own output is left out: it goes in after the cleaning and brings its classes and
    // styles with it.
    for (const element of page.querySelectorAll('*:not(.katex, .katex *)')) {
      expect(element.tagName).not.toMatch(/script|style|iframe|svg|form|button|kr-slot/i)
      expect(element.getAttributeNames().filter((name) => !allowed.test(name))).toEqual([])
    }
    // This looks at the whole page, KaTeX's part included, which matters for the row with `\href`.
    expect(page.innerHTML).not.toMatch(/href="javascript/i)
  }
  // Events such as a picture's error come only after the HTML was inserted, so they get a moment
  // to arrive.
  await new Promise((done) => setTimeout(done, 10))
  expect(run).not.toHaveBeenCalled()
})

test('math is typeset where it is asked for, money is not', () => {
  // "$5 to $" is no math, as its closing dollar follows a space and stands before a digit. The "-
  // x" within the block would be a list if the block were not taken whole.
  const text = 'Costs $5 to $10, $a^2$ and\n\n$$\n\\sum_i\n- x\n$$\n'
  const page = document.createElement('div')
  page.innerHTML = renderMarkdown(text, { math: true })
  // KaTeX repeats the TeX source in an annotation, which shows exactly what was taken as math.
  expect([...page.querySelectorAll('annotation')].map((tex) => tex.textContent)).toEqual([
    'a^2',
    '\n\\sum_i\n- x\n',
  ])
  expect(page.textContent).toContain('Costs $5 to $10, ')
  expect(page.querySelectorAll('.katex-display')).toHaveLength(1)
  expect(renderMarkdown(text)).toContain('$a^2$')
})

test('code takes its colours as soon as the grammar is there', async () => {
  // Only "json" names the grammar; what follows the space is cut off.
  const text = '```json title="a"\n{"a": 1}\n```'
  // The first render finds no grammar and asks for it, so no earlier test in this file may colour
  // JSON.
  expect(renderMarkdown(text, { codeHighlight: true })).not.toContain('color:var(--color-')
  await expect.poll(() => renderMarkdown(text, { codeHighlight: true })).toContain('color:var(--color-')
})

// Were each quote rendered twice, the work would double with every level, to 2^40 at the
// innermost, and the test would never end.
test('quotes within quotes take no longer than others', () => {
  expect(renderMarkdown(`${'> '.repeat(40)}deep`).match(/<blockquote>/g)).toHaveLength(40)
})

// Each piece is repeated to about 60,000 characters, "*a_" for instance 20,000 times. Most open a
// mark that has no proper end, so a search through all the rest at each of them would grow with
// the square of the length. The last check has an end some 2,500 characters away: it is found only
// because the time spent is counted for each parse and not carried over.
test.each(['*a_', '~1.', '$a ', '_*', 'a*b '])('a text made of %j does not keep the page busy', (piece) => {
  const text = piece.repeat(60_000 / piece.length)
  const render = () => expect(renderMarkdown(text, { math: true }).length).toBeGreaterThan(60_000)
  expect(processorTime(render)).toBeLessThan(4000)
  // Another text is as good as new.
  expect(renderMarkdown(`**${'word '.repeat(500)}end**`)).toContain('</strong>')
})
