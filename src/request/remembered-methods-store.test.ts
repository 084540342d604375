import { expect, test } from 'vitest'
import { normalizeMethods } from './remembered-methods-store'

test.each<[unknown, string[]]>([
  [['purge ', 'Foo', 'FOO', 'two words', 'x'.repeat(65), 7], ['FOO']],
  ['FOO', []],
  [
    Array.from({ length: 101 }, (_, place) => `M${place}`),
    Array.from({ length: 100 }, (_, place) => `M${place + 1}`),
  ],
])('%j is remembered as %j', (methods, expected) => expect(normalizeMethods(methods)).toEqual(expected))
