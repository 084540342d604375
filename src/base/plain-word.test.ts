import { expect, test } from 'vitest'
import { isPlainWord } from './plain-word'

test('the words of a document are told from what somebody made up to be let in', () => {
  const words = `available thisTransaction credit_card write:things abc123 oauth2_authorizationCode eu-west-1a
    2026-01-02T10:00:00Z 12345678 https://a.test/1f960.png?v8 ana@a.test HTTP_NOT_FOUND petstore3 v1.10.2 v2beta1
    rsa-oaep-256 0xA0b86991c6218b36c1d19D4a2e9Eb0cE3606eB48`
  const secrets = `hunter22x XkQzTvBrNwPl Tr0ub4dor&3 c0ffee5eed77 s3ss10nOfAna q7Rt9vBx2LmZ 12|q61x Sommer2024!
    https://ana:word@a.test MIIEowIBAAKCAQEA b4sicAuthValue tok_5eed1234c0ffee e72e16c7e42f292c6912e7710c838347ae178b4a
    hsdfghjkl x1-y2-z3-k4 hunter2-4711`
  expect(words.split(/\s+/).filter((word) => !isPlainWord(word))).toEqual([])
  expect(secrets.split(/\s+/).filter(isPlainWord)).toEqual([])
  expect(['a few words, and the 2nd of them', 'provide-it-here!'].every(isPlainWord)).toBe(true)
})
