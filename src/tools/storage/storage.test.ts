// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { browserStorage } from './browser-storage'
import { formatByteSize } from './byte-size'

test.each([
  [0, '0 B'],
  [-1, '0 B'],
  [Number.NaN, '0 B'],
  [1023, '1023 B'],
  [1536, '2 KB'],
  [10_137, '10 KB'],
  [1_048_576, '1 MB'],
  [1_572_864, '1.5 MB'],
  [157_286_400, '150 MB'],
])('%d bytes are %s', (bytes, text) => {
  expect(formatByteSize(bytes)).toBe(text)
})

test('a browser tab lists what is ours, in bytes', () => {
  localStorage.setItem('korrindal.split', '[1]')
  localStorage.setItem('korrindal:data-model-designs:v1', '🐚🐚🐚')
  localStorage.setItem('quality.layout.files', '')
  localStorage.setItem('of-another-program', 'long text')
  expect(browserStorage()).toEqual([
    { key: 'korrindal:data-model-designs:v1', sizeBytes: 12 },
    { key: 'korrindal.split', sizeBytes: 3 },
    { key: 'quality.layout.files', sizeBytes: 0 },
  ])
})
