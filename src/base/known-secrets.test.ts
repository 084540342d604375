import { expect, test } from 'vitest'
import { knownSecrets } from './known-secrets'
import { processorTime } from './test/processor-time'

const hide = (text: string, ...values: string[]) => knownSecrets(values).without(text, () => '•')

test.each([
  ['as it is', 'the rose&"7\'s /+Ü$ here', 'the • here'],
  ['in JSON', JSON.stringify({ a: 'rose&"7\'s /+Ü$' }), '{"a":"•"}'],
  ['in JSON within JSON', JSON.stringify(JSON.stringify(['rose&"7\'s /+Ü$'])), '"[\\"•\\"]"'],
  ['in an address', `?q=${encodeURIComponent('rose&"7\'s /+Ü$')}&b=1`, '?q=•&b=1'],
  [
    'in an address of a program that writes small letters',
    `?q=${encodeURIComponent('rose&"7\'s /+Ü$').replace(/%../g, (code) => code.toLowerCase())}`,
    '?q=•',
  ],
  ['in a form', `${new URLSearchParams({ q: 'rose&"7\'s /+Ü$' })}&b=1`, 'q=•&b=1'],
  ['in markup', '<b>rose&amp;&quot;7&#39;s /+Ü$</b>', '<b>•</b>'],
  ['in SQL', `VALUES ('rose&"7''s /+Ü$')`, "VALUES ('•')"],
  ['in JSON that is ASCII alone', String.raw`["rose&\"7's /+\u00dc$"]`, '["•"]'],
  [
    'in an address within another',
    encodeURIComponent(`?q=${encodeURIComponent('rose&"7\'s /+Ü$')}`),
    '%3Fq%3D•',
  ],
  ['in hexadecimal', `0x${Buffer.from('rose&"7\'s /+Ü$').toString('hex')}`, '0x•'],
  ['in large letters', Buffer.from('rose&"7\'s /+Ü$').toString('hex').toUpperCase(), '•'],
])('a secret is found %s', (_, text, open) => {
  expect(hide(text, 'rose&"7\'s /+Ü$')).toBe(open)
})

test('a secret is found in Base64, wherever it begins in what was encoded', () => {
  for (const name of ['', 'a', 'ab', 'abc']) {
    const encoded = btoa(`${name}:Hunter-22>?>?:${name}`)
    expect(hide(`Basic ${encoded}.`, 'Hunter-22>?>?')).toMatch(/^Basic [\w+/]{0,6}•[\w+/=]{0,8}\.$/)
  }
  // By chance, all of it are letters.
  expect(hide(btoa('anas:SEC14aaaabbbb'), 'SEC14aaaabbbb')).toMatch(/^\w{0,8}•\w{0,3}$/)
  const token = btoa('Hunter-22>?>?').replace('+', '-').replace(/\//g, '_')
  expect(hide(token, 'Hunter-22>?>?')).toMatch(/^•.{0,4}$/)
})

test('words and numbers with other meanings stay, and so do words that hold a short secret', () => {
  const values = ['admin', 'true', '8080', '{{token}}', 'sha256', '2026-01-02', '1.10.2', 'postgres', 'ab1']
  expect(knownSecrets(values).size).toBe(0)
  expect(hide('the sword, swords and "sword"; x1y2 and x1y2z', 'sword', 'x1y2')).toBe(
    'the •, swords and "•"; • and x1y2z',
  )
})

test('a key of several lines is found indented, and the longest of two that begin alike', () => {
  const key = '-----BEGIN KEY-----\nMIIEowIBAAKCAQEA\nq7Rt9vBx2LmZw8Yk\n-----END KEY-----'
  expect(hide('  key: |\n    MIIEowIBAAKCAQEA\n    q7Rt9vBx2LmZw8Yk\n', key)).toBe('  key: |\n    •\n    •\n')
  expect(hide('tok_123456789 tok_1234', 'tok_1234', 'tok_123456789')).toBe('• •')
})

test('what is left of a secret where a text was cut off is hidden, but no word', () => {
  expect(hide('got "Bearer tok_9f8e7…" and correct…', 'tok_9f8e7d6c5b4a', 'correcthorse1')).toBe(
    'got "Bearer •…" and correct…',
  )
})

test('thousands of secrets are sought in a large text at once', () => {
  const values = Array.from({ length: 3000 }, (_, index) => `tok_${(index * 7919).toString(36)}_${index}`)
  const text = '{"name":"tok_","value":"an ordinary text of an API"}'.repeat(100_000)
  const secrets = knownSecrets(values)
  expect(processorTime(() => secrets.foundIn(text))).toBeLessThan(1500)
})

test('the beginning of a secret is known from six signs on', () => {
  expect(hide('It was a1b2c3… or a1b2c…', 'a1b2c3d4e5f6')).toBe('It was •… or a1b2c…')
})
