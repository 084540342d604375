/*
 * Pins known hashes; the empty text gives the start value 0x811c9dc5 unchanged.
 */
import { expect, test } from 'vitest'
import { fingerprint } from './fingerprint'

test('fingerprints are FNV-1a over UTF-16 units', () => {
  expect(fingerprint('')).toBe('811c9dc5')
  expect(fingerprint('a')).toBe('e40c292c')
  expect(fingerprint('foobar')).toBe('bf9cf968')
})
