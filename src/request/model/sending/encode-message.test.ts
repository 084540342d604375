/*
 * Checks what encodeMessage returns for the three message types and what it refuses, with the real
 * translations supplying the error texts.
 */
import { expect, test } from 'vitest'
import { i18n } from '../../../locales/i18n'
import { encodeMessage } from './encode-message'

const encode = (type: 'text' | 'json' | 'binary', text: string) => encodeMessage(type, text, i18n.t)

test('a message goes out as it was typed, and one that is not what it says stays here', () => {
  // Read and written anew, the id would be another one.
  expect(encode('json', '{ "id": 9007199254740993 }\n')).toBe('{ "id": 9007199254740993 }\n')
  expect(encode('text', '{ "id": ')).toBe('{ "id": ')
  // Outer blanks are trimmed before decoding, and "AP8=" holds the two bytes 0 and 255.
  expect(encode('binary', ' AP8= ')).toEqual(new Uint8Array([0, 255]))
  expect(() => encode('json', '{ "id": ')).toThrow('JSON')
  // The padding is missing, then "-" and "_" are outside the accepted alphabet, then "!" is.
  for (const text of ['AP8', 'A-_=', 'hello!']) expect(() => encode('binary', text)).toThrow('Base64')
})
