// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest'
import { copyText } from './copy-text'

afterEach(() => vi.unstubAllGlobals())

test('copying falls back to a selection, and says when nothing worked', async () => {
  // Says yes only if a textarea with the text stands in the page at the moment of copying.
  document.execCommand = vi.fn(() => document.querySelector('textarea')?.value === 'text')
  expect(await copyText('text')).toBe(true)
  document.execCommand = () => {
    throw new Error('not allowed')
  }
  expect(await copyText('text')).toBe(false)
  // `execCommand` still throws here, so success can only come from the clipboard.
  vi.stubGlobal('navigator', { clipboard: { writeText: async () => {} } })
  expect(await copyText('text')).toBe(true)
})
