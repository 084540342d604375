/*
 * Checks that the innermost useful message is found in nested errors, and that only a
 * RequestFailure passes on a separate code.
 */
import { expect, test } from 'vitest'
import { failureOf, failureText } from './failure-text'
import { RequestFailure } from './request-failure'

/**
 * Has the shape of a system error: the code is already part of the message, so failureText must
 * not add it again.
 */
const refused = (address: string) =>
  Object.assign(new Error(`connect ECONNREFUSED ${address}`), { code: 'ECONNREFUSED' })
const within = (cause: unknown) => new TypeError('fetch failed', { cause })

// An empty cause has no message, so the outer one is used. A plain string is no record and is
// shown as it is.
test.each<[string, unknown, string]>([
  ['a client that says nothing', within(refused('10.0.0.1:80')), 'connect ECONNREFUSED 10.0.0.1:80'],
  [
    'attempts at several addresses',
    within(new AggregateError([refused('::1:80'), refused('127.0.0.1:80')])),
    'connect ECONNREFUSED ::1:80',
  ],
  [
    'a code beside the words',
    within(Object.assign(new Error('certificate has expired'), { code: 'CERT_HAS_EXPIRED' })),
    'certificate has expired (CERT_HAS_EXPIRED)',
  ],
  ['a server that hangs up', within({ code: 'UND_ERR_SOCKET' }), 'socket hang up (ECONNRESET)'],
  ['a cause without words', within({}), 'fetch failed'],
  ['what is no error', 'gone', 'gone'],
])('of %s the system has the last word', (_, error, text) => {
  expect(failureText(error)).toBe(text)
})

test('a failure of our own keeps its code for the page', () => {
  const failure = new RequestFailure('Too long.', 'maxResponseSize')
  expect(failureOf(failure)).toEqual({ success: false, error: 'Too long.', code: 'maxResponseSize' })
  expect(failureOf(within(refused('a:1')))).toEqual({ success: false, error: 'connect ECONNREFUSED a:1' })
})
