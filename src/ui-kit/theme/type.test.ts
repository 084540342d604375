/*
 * Guards the style sheets against stray font sizes, weights and colours. One test searches the
 * sheets under the source folder for font rules that bypass the tokens; the other checks the
 * exported pages, which the first leaves out, for colours that `tokens.css` doesn't contain.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { expect, test } from 'vitest'

const source = resolve(import.meta.dirname, '../..')
const read = (file: string) => readFileSync(resolve(source, file), 'utf8')
const tokens = read('ui-kit/theme/tokens.css')

/** Go out as files, so they carry what they need; on paper other measures count. */
const pagesForElsewhere = ['reference/export/docs-page.css', 'scenario/model/report/report-style.css']

test('letters have the sizes and weights of the tokens, wherever they stand', () => {
  const sheets = readdirSync(source, { recursive: true, encoding: 'utf8' }).filter((file) =>
    file.endsWith('.css'),
  )
  // On Windows the paths come with backslashes, while the exceptions are written with slashes.
  const others = sheets.filter((file) => !pagesForElsewhere.includes(file.replaceAll('\\', '/')))
  const odd = others.flatMap((file) =>
    Array.from(read(file).matchAll(/\bfont(?:-size|-weight)?: ([^;]+);/g), ([rule, value = '']) => {
      const isSized =
        /var\(--(control-)?font-size|^(\d00|inherit|0|var\(--font-family-mono\))$|^calc\(1em/.test(value)
      // A value without a leading weight counts as 400. `font-weight: 700` passes as sized but is
      // reported for its weight.
      const weight = /^\d{3}\b/.exec(value)?.[0] ?? '400'
      return isSized && ['400', '500', '600'].includes(weight) ? [] : `${file}: ${rule}`
    }).flat(),
  )
  expect(odd).toEqual([])
})

test('pages that leave the program wear its colours', () => {
  for (const file of pagesForElsewhere) {
    // Finds six-digit lower-case hex colours only.
    const colours = read(file).match(/#[\da-f]{6}\b/g) ?? []
    expect(colours.filter((colour) => !tokens.includes(colour))).toEqual([])
  }
})
