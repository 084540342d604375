/*
 * Turns a long text into a blob and back, and expects no character lost.
 */
import { expect, test } from 'vitest'
import { textBlob } from './text-blob'

test('a long text keeps the characters at the ends of its pieces', async () => {
  // Each pair takes three units, so the second cut, at 200,000, would halve an emoji.
  const text = `a${'😀ß'.repeat(500_000)}`
  expect((await (await textBlob(text)).text()) === text).toBe(true)
})
