/*
 * Reads the source of the installed Monaco diff feature as plain text and holds the numbers of its
 * messages against the table that the translations are written by. Both directions count: a number
 * too many fails as well as one that is missing.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { expect, test } from 'vitest'
import { hiddenRegionTexts } from './hidden-region-texts'

test('the numbers are those of the installed code editor', () => {
  const source = createRequire(import.meta.url).resolve(
    'monaco-editor/editor/browser/widget/diffEditor/features/hideUnchangedRegionsFeature.js',
  )
  const texts: Record<string, string> = {
    '{0} hidden lines': 'codeEditor.hiddenLines',
    'Click or drag to show more above': 'codeEditor.showAbove',
    'Show Unchanged Region': 'codeEditor.showRegion',
    'Click or drag to show more below': 'codeEditor.showBelow',
  }
  // One text can occur under two numbers, as 141 and 147 show, so the number comes first in each
  // pair and becomes the key.
  const installed = [...readFileSync(source, 'utf8').matchAll(/localize\((\d+), '([^']+)'/g)]
    .filter(([, , text]) => text! in texts)
    .map(([, number, text]) => [number, texts[text!]])
  expect(Object.fromEntries(installed)).toEqual(hiddenRegionTexts)
})
