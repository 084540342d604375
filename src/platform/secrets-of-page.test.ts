import { expect, test } from 'vitest'
import { isSaidOpenly, keepsSecrets, rememberSecrets, secretsAndWords, speaksOpenly } from './secrets-of-page'

test('a password that is a word of the document hides nothing of it', async () => {
  keepsSecrets(() => ['available', 'swordfish', 'hunter22x', 'example', 'example2'])
  speaksOpenly((word, asItsOwn) => word === 'available' || (/^example\d/.test(word) && !asItsOwn))
  // Nobody has typed an example that was sent as it stands.
  rememberSecrets(['example1'])
  const { secrets, words } = await secretsAndWords()
  expect([...secrets]).toEqual(['swordfish', 'hunter22x', 'example', 'example2'])
  expect(words).toEqual(['available'])
  expect(['available', 'example1', 'swordfish', 'hunter22x'].filter(isSaidOpenly)).toEqual([
    ...['available', 'example1'],
  ])
})

test('of thousands of tokens, those that were met last stay known', async () => {
  const token = (number: number) => `token-${number}-of-today`
  for (let number = 0; number < 6000; number++)
    rememberSecrets(number === 4000 ? [token(number), token(0)] : [token(number)])
  const { secrets } = await secretsAndWords()
  expect([token(0), token(5999), token(1)].map((each) => secrets.has(each))).toEqual([true, true, false])
})
