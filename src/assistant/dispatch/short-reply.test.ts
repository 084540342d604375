import { expect, test } from 'vitest'
import type { ShortReply } from './short-phrases'
import { isToolConfirmation, readShortReply } from './short-reply'

test.each<[ShortReply | undefined, string[]]>([
  [
    'yes',
    [
      'Yes please!',
      'ja',
      'Ja, bitte.',
      '¡Sí!',
      'oui merci',
      'はい、お願いします',
      '好的',
      '네',
      'да',
      'نعم',
      'हाँ',
      'Yes, go ahead please',
      'ok, do it!',
      'Ja, mach das',
    ],
  ],
  ['no', ['no thanks', 'Nein danke', 'não', 'いいえ', '不要', 'hayır', 'không', 'لا']],
  [
    'apply all',
    [
      'Apply all',
      'yes, do it all',
      'Yes please, both',
      'Alle übernehmen',
      'tout appliquer',
      '全部套用',
      'примени всё',
    ],
  ],
  ['reject all', ['reject all', 'rechazar todo', 'すべて却下']],
  [
    undefined,
    [
      '',
      'ja, aber mit Seiten',
      "don't stop",
      '行不行',
      'Why no?',
      'sin parámetros',
      `yes${' please'.repeat(6)}`,
    ],
  ],
])('%s: %j', (kind, texts) => {
  expect(texts.map(readShortReply)).toEqual(texts.map(() => kind))
})

test('a tool runs when somebody says so, and not for a mere yes', () => {
  expect(
    ['confirm', 'Bestätigt', '确认', 'yes, go ahead', 'ok', 'ja', 'nein'].map(isToolConfirmation),
  ).toEqual([...[true, true, true, true, false, false, false]])
})
