// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { picturesAsLinks } from './pictures-as-links'

test('an exported page loads no picture of a stranger before somebody asks for it', () => {
  const html =
    '<p>See <img src="https://a.test/b.png" alt="the map" loading="lazy">, <a href="https://b.test"><img src="https://a.test/badge.svg"></a> and <img src="data:image/png;base64,AAAA" alt=""></p>'
  // The second picture has no `alt` and stands within a link, so its host `a.test` is left there
  // as plain text. The `data:` picture fails the http test and stays.
  expect(picturesAsLinks(html)).toBe(
    '<p>See <a href="https://a.test/b.png" target="_blank" rel="noopener noreferrer">🖼 the map</a>, <a href="https://b.test">a.test</a> and <img src="data:image/png;base64,AAAA" alt=""></p>',
  )
})
