import { expect, test } from 'vitest'
import type { Answer } from './short-phrases'
import { readShortReply } from './short-reply'

test.each<[Answer | undefined, string[]]>([
  [
    'yes',
    [
      ...[
        'Yes please!',
        'looks good',
        'perfect, thanks',
        'Passt so, danke',
        'Ja, bitte.',
        '¡Sí!',
        'oui merci',
      ],
      ...['benissimo, grazie', 'Ótimo, obrigado', 'да, спасибо', 'harika', 'được rồi', 'bagus'],
      ...['बहुत अच्छा', 'ممتاز، شكرا', 'いいですね', '좋아요', '好的，谢谢', '沒問題'],
    ],
  ],
  [
    'act',
    [
      ...['Yes, go ahead and apply that', 'apply it please', 'perfect, do that', 'ok, do it!', 'übernimm es'],
      ...[
        'Ja, mach das so',
        'Applique-la, s’il te plaît',
        'Sí, aplícalo',
        'Va bene, applicala',
        'Pode aplicar, por favor',
      ],
      ...[
        'Хорошо, примени',
        'Tamam, uygula',
        'Vâng, áp dụng đi',
        'Ya, terapkan saja',
        'ठीक है, लागू करें',
        'نعم، طبقه',
      ],
      ...['それでお願いします', 'はい、お願いします', '네, 적용해주세요', '好的，应用吧', '好，請套用'],
    ],
  ],
  [
    'no',
    [
      ...[
        'no thanks',
        'No, cancel it',
        'Nein danke',
        'não',
        'いいえ',
        '不要',
        'hayır',
        'không',
        'لا',
        'Lieber nicht',
      ],
      ...['non merci', 'mejor no', 'नहीं', '아니요', 'нет, спасибо', 'tidak', 'no, grazie'],
    ],
  ],
  [
    'apply all',
    [
      ...[
        'ok both',
        'Bitte alle',
        'alle beide bitte',
        'tous les deux',
        'Apply all',
        'yes, do it all',
        'both please',
        'Alle übernehmen',
        'tout appliquer',
        '全部套用',
      ],
      ...[
        'примени всё',
        'aplica todo',
        '両方お願いします',
        '둘 다 적용해줘',
        'طبق الكل',
        'terapkan semuanya',
      ],
    ],
  ],
  ['reject all', ['reject all', 'rechazar todo', 'すべて却下', 'No, none of them']],
  [
    'undo',
    [
      ...[
        'Undo that',
        'Mach das rückgängig',
        'Annule la modification',
        'deshazlo',
        '元に戻してください',
        '撤销',
      ],
      ...['되돌려줘', 'верни как было', 'No, take it back', 'geri al', 'hoàn tác', 'تراجع عن ذلك'],
    ],
  ],
  [
    undefined,
    [
      ...[
        '',
        'thanks',
        'ja, aber mit Seiten',
        'Yes, but call it /clients',
        "don't stop",
        '行不行',
        'Why no?',
      ],
      ...["don't undo that", 'Yes, but do not undo it', 'undo both'],
      ...["That's all, thanks", 'Das ist alles', 'это всё', 'all fine', 'todo perfecto', 'is that right'],
      ...['sin parámetros', 'Is it good?', 'apply it to GET /pets', 'yes or no', 'No, that is fine'],
      `yes${' please'.repeat(12)}`,
    ],
  ],
])('%s: %j', (answer, texts) => {
  expect(Object.fromEntries(texts.map((text) => [text, readShortReply(text)]))).toEqual(
    Object.fromEntries(texts.map((text) => [text, answer])),
  )
})
