import { expect, test } from 'vitest'
import { joinReplies } from './join-replies'

test.each([
  ['…abcdefgh', 'abcdefghij', '…abcdefghij'],
  ['…abcdefg', 'abcdefghij', '…abcdefgabcdefghij'],
  ['', 'abcdefghij', 'abcdefghij'],
])('%j goes on with %j', (start, rest, whole) => {
  expect(joinReplies(start, rest)).toBe(whole)
})
