// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { browserStorage } from './browser-storage'

test('a browser tab lists what is ours, in bytes', () => {
  localStorage.setItem('korrindal.split', '[1]')
  // Each shell takes 4 bytes in UTF-8, so three make 12, although the string's `length` is 6.
  localStorage.setItem('korrindal:data-model-designs:v1', '🐚🐚🐚')
  localStorage.setItem('quality.layout.files', '')
  localStorage.setItem('of-another-program', 'long text')
  // Sorted by size, not by insertion, and an empty value is still listed.
  expect(browserStorage()).toEqual([
    { key: 'korrindal:data-model-designs:v1', sizeBytes: 12 },
    { key: 'korrindal.split', sizeBytes: 3 },
    { key: 'quality.layout.files', sizeBytes: 0 },
  ])
})
