/*
 * Checks links to headings by their text, to operations through `idOf` and to an id already
 * present, and that a link without a target loses its `href`.
 */
import { expect, test } from 'vitest'
import { connectLinks } from './connect-links'

test('links within the page lead to what they mean', () => {
  // Expects a plain `&`, though the link is written with `&amp;`.
  const idOf = (link: string) => (link === '#operation/a&b' ? 'operation-1-2' : undefined)
  const headings =
    '<h2>Error codes &amp; &quot;more&quot;</h2><h3 id="operation-1-1">Get <code>it</code></h3><h2 id="group-1">A</h2>'
  const links = (...ids: string[]) => ids.map((id) => `<a title="x" href="#${id}">x</a>`).join('')
  expect(
    connectLinks(
      headings + links('section/Error-codes--more', 'get-it', 'operation/a&amp;b', 'none', 'group-1'),
      idOf,
    ),
  ).toBe(
    `${headings.replace('<h2>', '<h2 id="error-codes--more">')}${links('error-codes--more', 'operation-1-1', 'operation-1-2')}<a title="x">x</a>${links('group-1')}`,
  )
})
