import { escapeHtml } from './escape-html'

/** A secret, or one of its written forms, where it stands in a text. */
export interface FoundSecret {
  at: number
  length: number
  /** As it was made known. */
  value: string
}

/** Values that are secret whatever they look like. */
export interface KnownSecrets {
  readonly size: number
  foundIn(text: string): FoundSecret[]
  /** The text with something else in their places. */
  without(text: string, standIn: (value: string) => string): string
}

/** So many characters tell that a secret may be here; nothing shorter is sought. */
const gramLength = 4

/** These mean something else wherever they stand, and a text would miss them. */
const ordinary = new RegExp(
  `^(?:${[
    '.{0,3}',
    // Ports, years, sizes
    '[-+]?\\d{1,5}(?:\\.\\d*)?',
    '\\d{4}-\\d\\d-\\d\\d(?:[T ][\\d:.+Z-]*)?',
    'v?\\d{1,4}(?:\\.\\d{1,4}){1,3}',
    '\\{\\{[^{}]*\\}\\}',
    // Algorithms and protocols
    '(?:aes|argon|base|es|hmac|hs|http|md|oauth|ps|rs|rsa|sha|utf|x)[-_]?\\d{1,4}(?:id)?(?:[-_][a-z\\d]{1,6}){0,2}',
    'accept(?:ed)?|account|active|admin(?:istrator)?|anonymous|api[-_ ]?key|application|authorization|basic|bearer',
    'body|changeme|client|code|cookie|credentials?|database|default|demo|dev(?:elopment)?|digest|disabled|email',
    'enabled|example|false|form|guest|header|hidden|inactive|integer|json|local(?:host)?|login|main|mariadb',
    'master|member|mongo(?:db)?|mysql|name|none|null|number|object|optional|oracle|owner|pass|passphrase|password',
    'path|postgres(?:ql)?|private|prod(?:uction)?|public|query|redis|request|required|response|root|secret|server',
    'service|session|shared|staging|string|support|system|test(?:er|ing)?|token|true|undefined|user(?:name)?|value',
  ].join('|')})$`,
  'i',
)

/** Whether a value can be told from what other texts say: "admin" and "8080" can't. */
export const isTelling = (value: string): boolean => !ordinary.test(value.trim())

const nothingKnown: KnownSecrets = { size: 0, foundIn: () => [], without: (text) => text }

/**
 * Seeks many values in one pass over a text, however many they are: also where they are written as JSON, markup, a part
 * of an address, Base64 or hexadecimal.
 */
export function knownSecrets(values: Iterable<string>): KnownSecrets {
  const telling = new Set([...values].flatMap(withItsLines).filter(isTelling))
  // A million short texts are looked through with nothing known: an index for each would take seconds.
  if (telling.size === 0) return nothingKnown
  const forms = indexOfForms(telling)

  function foundIn(text: string): FoundSecret[] {
    const found: FoundSecret[] = []
    let hash = 0
    for (let end = 1; end <= text.length; end++) {
      hash = nextHash(hash, text.charCodeAt(end - 1))
      if (forms.hashes[hash] === 0) continue
      for (const { form, value, offset, isWord } of forms.byGram.get(text.slice(end - gramLength, end)) ??
        []) {
        const at = end - gramLength - offset
        if (text.startsWith(form, at) && (!isWord || standsAlone(text, at, form))) {
          found.push({ at, length: form.length, value })
        }
      }
    }
    return withoutOverlaps([...found, ...beginningsIn(text, forms.byStart)])
  }

  return {
    size: telling.size,
    foundIn,
    without(text, standIn) {
      let open = ''
      let from = 0
      for (const { at, length, value } of foundIn(text)) {
        open += text.slice(from, at) + standIn(value)
        from = at + length
      }
      return from === 0 ? text : open + text.slice(from)
    },
  }
}

interface WrittenForm {
  form: string
  value: string
  /** Where in the form its gram begins. */
  offset: number
  /** A short one, or a word, is a piece of other words. */
  isWord: boolean
}

/** Many keys begin alike: each form is found by the piece that it shares with the fewest. */
function indexOfForms(values: Iterable<string>) {
  const byGram = new Map<string, WrittenForm[]>()
  const byStart = new Map<string, WrittenForm[]>()
  const hashes = new Uint8Array(1 << 16)
  for (const value of values) {
    const encoded = new Set([...inBase64(value), ...inHexadecimal(value)])
    for (const form of new Set([...writtenForms(value), ...encoded])) {
      let best = { gram: '', offset: 0, sharers: Infinity }
      for (let offset = 0; offset + gramLength <= form.length && best.sharers > 0; offset++) {
        const gram = form.slice(offset, offset + gramLength)
        const sharers = byGram.get(gram)?.length ?? 0
        if (sharers < best.sharers) best = { gram, offset, sharers }
      }
      const isWord = !encoded.has(form) && (form.length < 8 || /^[a-z]+$/i.test(form))
      const entry = { form, value, offset: best.offset, isWord }
      if (best.sharers === 0) byGram.set(best.gram, [entry])
      else byGram.get(best.gram)!.push(entry)
      hashes[hashOf(best.gram)] = 1
      const start = form.slice(0, gramLength)
      const likewise = byStart.get(start)
      if (likewise) likewise.push(entry)
      else byStart.set(start, [entry])
    }
  }
  return { byGram, byStart, hashes }
}

/** So much of a secret that was cut off is worth hiding, and tells that it is one. */
const shortestBeginning = 6
const longestBeginning = 200

/** A text that was too long ends in the middle of a secret: "Bearer tok_9f8e…" */
function beginningsIn(text: string, byStart: ReadonlyMap<string, WrittenForm[]>): FoundSecret[] {
  const found: FoundSecret[] = []
  for (let end = text.indexOf('…'); end >= 0; end = text.indexOf('…', end + 1)) {
    for (let at = Math.max(0, end - longestBeginning); at <= end - shortestBeginning; at++) {
      const beginning = text.slice(at, end)
      const whole = byStart
        .get(beginning.slice(0, gramLength))
        ?.find(({ form }) => form.startsWith(beginning))
      if (!whole || !/\d/.test(beginning) || !standsAlone(text, at, beginning)) continue
      found.push({ at, length: beginning.length, value: whole.value })
      break
    }
  }
  return found
}

/** The longest of those that begin at one place: one secret may be part of another. */
function withoutOverlaps(found: FoundSecret[]): FoundSecret[] {
  let free = 0
  return found
    .sort((a, b) => a.at - b.at || b.length - a.length)
    .filter(({ at, length }) => {
      if (at < free) return false
      free = at + length
      return true
    })
}

/** Forgets what stood before the last four characters. */
const nextHash = (hash: number, code: number): number => ((hash << 4) ^ code) & 0xffff

function hashOf(gram: string): number {
  let hash = 0
  for (let at = 0; at < gram.length; at++) hash = nextHash(hash, gram.charCodeAt(at))
  return hash
}

const standsAlone = (text: string, at: number, form: string): boolean =>
  !/\w/.test(`${text[at - 1] ?? ''}${text[at + form.length] ?? ''}`)

/** A key of several lines stands indented or quoted elsewhere. */
const withItsLines = (value: string): string[] =>
  value.includes('\n')
    ? [
        value,
        ...value.split('\n').flatMap((line) => (/^[^\s-]{16,}$/.test(line.trim()) ? [line.trim()] : [])),
      ]
    : [value]

const paired = (text: string): string => text.replace(/\p{Surrogate}/gu, '\uFFFD')
const inJson = (text: string): string => JSON.stringify(text).slice(1, -1)
const asCode = (sign: string): string => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`
const inAddress = (text: string): string =>
  encodeURIComponent(paired(text)).replace(
    /[!'()*~]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`,
  )

function writtenForms(value: string): string[] {
  const forms = [value]
  if (!/^[\w.-]*$/.test(value)) {
    const json = inJson(value)
    const strict = inAddress(value)
    const addresses = [strict, encodeURIComponent(paired(value)), encodeURI(paired(value))]
    forms.push(
      ...[json, inJson(json), inJson(inJson(json)), json.replaceAll('/', '\\/')],
      json.replace(/[&<>'+=]/g, asCode),
      // Many servers write JSON in ASCII alone.
      ...[json, json.replaceAll('/', '\\/')].flatMap((form) => {
        const ascii = form.replace(/[^\0-\x7f]/g, asCode)
        return [ascii, inJson(ascii)]
      }),
      ...[escapeHtml(value), escapeHtml(value).replaceAll('&#39;', '&apos;'), escapeHtml(json)],
      // SQL, YAML, programs and shells
      ...[value.replaceAll("'", "''"), value.replaceAll("'", "\\'"), value.replaceAll("'", "'\\''")],
      ...[value.replaceAll("'", `'"'"'`), value.replaceAll('"', '""'), json.replace(/[$`]/g, '\\$&')],
      ...addresses.flatMap((form) => [form, form.replace(/%../g, (code) => code.toLowerCase())]),
      // An address within another
      strict.replaceAll('%', '%25'),
      encodeURIComponent(encodeURIComponent(paired(value))),
      ...[strict, new URLSearchParams([['', value]]).toString().slice(1)].map((form) =>
        form.replaceAll('%20', '+'),
      ),
    )
  }
  return forms.filter(({ length }) => length >= gramLength)
}

const bytesOf = (text: string): string => String.fromCharCode(...new TextEncoder().encode(text))

/** Shorter ones are numbers. */
const shortestHexadecimal = 12

function inHexadecimal(value: string): string[] {
  const small = Array.from(bytesOf(value), (byte) => byte.charCodeAt(0).toString(16).padStart(2, '0')).join(
    '',
  )
  return small.length < shortestHexadecimal ? [] : [small, small.toUpperCase()]
}

/** Shorter ones stand in many texts by chance. */
const shortestBase64 = 8

/** What of it says only this, wherever it begins within a longer text: "Basic …" holds a name before the password. */
function inBase64(value: string): string[] {
  const json = inJson(value)
  return [value, ...(json === value ? [] : [json])].map(bytesOf).flatMap(piecesInBase64)
}

const piecesInBase64 = (bytes: string): string[] =>
  [0, 1, 2].flatMap((before) => {
    const whole = btoa('\0'.repeat(before) + bytes)
    const bits = (before + bytes.length) * 8
    const own = whole.slice(Math.ceil((before * 8) / 6), Math.floor(bits / 6))
    if (own.length < shortestBase64) return []
    return /[+/]/.test(own) ? [own, own.replaceAll('+', '-').replaceAll('/', '_')] : [own]
  })
