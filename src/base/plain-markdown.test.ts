import { expect, test } from 'vitest'
import { plainMarkdown } from './plain-markdown'

test('marks go, words and names stay', () => {
  expect(plainMarkdown('The `id` of a **pet**, see [its page](https://pets.example/a) [or not]')).toBe(
    'The id of a pet, see its page [or not]',
  )
  expect(plainMarkdown('`__typename` * 2 [a](b c)')).toBe('__typename * 2 [a](b c)')
})
