/*
 * Decodes the same word from UTF-8 and Latin-1, and expects nothing for a zero byte or one byte
 * too many.
 */
import { expect, test } from 'vitest'
import { largestText, textIn } from './file-text'

test('a text is read in the writing that it has, and what is none is not shown', () => {
  for (const writing of ['utf8', 'latin1'] as const)
    expect(textIn(Buffer.from('grün', writing)), writing).toBe('grün')
  expect(textIn(Buffer.from([0x50, 0x4b, 0]))).toBeUndefined()
  expect(textIn(Buffer.alloc(largestText + 1, 'a'))).toBeUndefined()
})
