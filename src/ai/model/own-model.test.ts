import { expect, test } from 'vitest'
import { addressesMeant } from './own-model'

test.each([
  ['localhost:11434', 'http://localhost:11434/v1'],
  [' http://127.0.0.1:1234/v1/ ', 'http://127.0.0.1:1234/v1'],
  ['gpu-box:8000/v1', 'http://gpu-box:8000/v1'],
  ['api.example.com', 'https://api.example.com/v1'],
  ['https://api.example.com/openai/v1/chat/completions', 'https://api.example.com/openai/v1'],
])('%s means %s', (typed, address) => {
  expect(addressesMeant(typed)[0]).toBe(address)
})

test.each(['', 'a b', 'ftp://x', 'https://me:key@api.example.com', 'https://key@api.example.com'])(
  '%j is refused',
  (typed) => {
    expect(() => addressesMeant(typed)).toThrow()
  },
)
