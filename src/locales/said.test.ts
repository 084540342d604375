/*
 * Puts English sentences through said and compares them with the German, Arabic or Japanese that
 * should come out, while foreign text must pass unchanged. The language is state of the shared
 * i18n: German is set before all tests, and a test that changes it sets it back for the next. The
 * last test lets Ajv produce its own messages, so that the table of schema sentences is held
 * against what the validator really says.
 */
import Ajv from 'ajv/dist/2020'
import addFormats from 'ajv-formats'
import { afterAll, beforeAll, expect, test } from 'vitest'
import english from './en/judged.json'
import { i18n } from './i18n'
import { said } from './said'

// The promise is returned so that the tests wait for the German texts; until these are loaded,
// English would come back.
beforeAll(() => i18n.changeLanguage('de-DE'))
afterAll(() => i18n.changeLanguage('en-US'))

// Sentences are found in the midst of other text. In "Import fehlgeschlagen: pets.yaml: File is
// empty." nothing matches at the start, so the text is copied up to each colon, and the match
// begins at "File".
test.each([
  ['You have no permission to write this file.', 'Sie dürfen diese Datei nicht schreiben.'],
  ['Expected 201, got 500', 'Erwartet: 201, erhalten: 500'],
  ['Expected "a b" in x-kind, got "c, d"', 'Erwartet: "a b" in x-kind, erhalten: "c, d"'],
  [
    'Your latest changes could not be saved. The disk is full. ENOSPC: no space left',
    'Ihre letzten Änderungen ließen sich nicht speichern. Der Datenträger ist voll. ENOSPC: no space left',
  ],
  [
    'Import fehlgeschlagen: pets.yaml: File is empty.\nThis is not a file.',
    'Import fehlgeschlagen: pets.yaml: Die Datei ist leer.\nDas ist keine Datei.',
  ],
  [
    'Add "name" to the document root. Write info as a JSON object ({...}).',
    'Fügen Sie „name“ hinzu; Ort: oberste Ebene des Dokuments. Schreiben Sie info so: als JSON-Objekt ({...}).',
  ],
  [
    'The default is a string, but the type is integer or null',
    'Der Standardwert hat den Typ string, verlangt ist aber integer or null',
  ],
  ['An empty body is none of: text/html', 'Ein leerer Body ist nicht dabei: text/html'],
  [
    'shop.json: Scripts are not part of a document: List orders, Replace (+4).',
    'shop.json: Skripte gehören nicht in ein Dokument: List orders, Replace (+4).',
  ],
  [
    'This proposal changes /info/title, which was changed since it was made. Ask for it anew.',
    'Dieser Vorschlag ändert /info/title, und diese Stelle wurde seitdem geändert. Lassen Sie ihn neu erstellen.',
  ],
  [
    "The answer's gzip data ends too early: its rest is missing.",
    'Die gzip-Daten der Antwort sind unvollständig (endet zu früh): Der Rest fehlt.',
  ],
])('%s', (english, german) => {
  expect(said(english)).toBe(german)
})

// Some of these resemble our sentences or hold placeholders. Text that matches no sentence never
// goes through i18n, so its placeholders are not filled in.
test.each([
  'Name must be unique',
  'relation "disk" does not exist',
  'Body enthält {{id}} und $t(common.save)',
])('what others say stays: %s', (text) => {
  expect(said(text)).toBe(text)
})

test('a value stays as it is, whatever it looks like', () => {
  // The name holds a placeholder, a nested key and a replacement pattern. Each would change the
  // result if the value were interpreted once more on its way into the German sentence.
  expect(said('Folder "{{name}} $t(common.save) $&" already exists.')).toBe(
    'Den Ordner „{{name}} $t(common.save) $&“ gibt es schon.',
  )
})

test('Arabic keeps its direction among technical words', async () => {
  await i18n.changeLanguage('ar-SA')
  // Each translated sentence is enclosed in its own right-to-left isolate; the sign, the file name
  // and the dash stay outside and keep their places.
  expect(said('  ✕ status is documented — pets.yaml: File is empty.')).toBe(
    '  ✕ \u2067الحالة موثّقة\u2069 — pets.yaml: \u2067الملف فارغ.\u2069',
  )
  await i18n.changeLanguage('de-DE')
})

test('a report has a language of its own', async () => {
  // Loads the texts without choosing the language: German stays the current one, and the second
  // argument alone asks for Japanese.
  await i18n.loadLanguages('ja-JP')
  expect(said('Expected 201, got 500', 'ja-JP')).toBe('期待した値は 201、実際は 500')
})

test('English says it as it came', async () => {
  await i18n.changeLanguage('en-US')
  expect(said('Expected 201, got 500')).toBe('Expected 201, got 500')
  await i18n.changeLanguage('de-DE')
})

test('all that the validator of schemas says has its German', () => {
  // With allErrors the validator goes on after the first broken rule, so one check yields all the
  // messages.
  const ajv = new Ajv({ allErrors: true, strict: false })
  addFormats(ajv)
  const check = ajv.compile({
    required: ['absent'],
    additionalProperties: false,
    properties: {
      type: { type: ['string', 'null'] },
      limit: { minimum: -1.5 },
      allowed: { enum: [1] },
      constant: { const: 1 },
      pattern: { pattern: '^[a-z ]+$' },
      format: { format: 'date-time' },
      multiple: { multipleOf: 0.5 },
      short: { minLength: 2 },
      long: { maxLength: 1 },
      few: { minItems: 1 },
      many: { maxItems: 1, uniqueItems: true },
      one: { oneOf: [{ const: 1 }, { const: 2 }] },
      any: { anyOf: [{ const: 1 }, { const: 2 }] },
    },
  })
  // Each value breaks its rule, `many` even two; `absent` is missing and `additional` is one too
  // many.
  check({
    type: 1,
    limit: -2,
    allowed: 2,
    constant: 2,
    pattern: '1',
    format: 'x',
    multiple: 0.7,
    short: 'a',
    long: 'ab',
    few: [],
    many: [1, 1],
    one: 3,
    any: 3,
    additional: 1,
  })
  // The keyword stands where a report has the name of what breaks the rule. The set drops repeats:
  // `constant`, `one` and `any` all bring the same message about a constant.
  const messages = new Set(check.errors!.map(({ keyword, message }) => `${keyword} ${message}`))
  // What a schema forbids is named in other words than the validator's.
  messages.add('secret must NOT be there')
  // Keeps table and test in step: a sentence added to the schema group needs a case here that
  // produces it.
  expect(messages.size).toBe(Object.keys(english.schema).length)
  // The name comes out before a colon, as in "type: muss …"; an untranslated message would have no
  // such colon.
  for (const message of messages) expect(said(message), message).toMatch(/^\w+: (?:muss|darf) /)
  // Without a name the sentence stands alone; its capital letter and full stop must not prevent
  // the match.
  expect(said('Must NOT have fewer than 1 items.')).toBe('muss mindestens 1 Einträge haben')
})
