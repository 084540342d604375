/*
 * Turns the settings that a model names as flat arguments into a nested patch for the
 * application's settings, and into sentences for the user. One table drives it all: each entry
 * holds the schema and hint for the model, the place in the settings, a reader that validates and
 * a phrase that describes. Arguments are first narrowed to the entries they mention, in the order
 * of the table, and then read, described or compared with the present settings. Nothing is stored
 * here; the settings service is only asked for the current values.
 */
import { isRecord, isText, type JsonObject, recordOf, textOf } from '../../base/record'
import { supportedLocales } from '../../locales/supported-locales'
import { valueAt } from '../../openapi/json-pointer'
import {
  type ClientCertificate,
  normalizeClientCertificates,
  protocolVersions,
  proxyModes,
} from '../../platform/settings/app-settings'
import { settingsService } from '../../platform/settings/settings-service'
import { withoutLogin } from '../../request/model/proxy-address'

/** One setting as the model names it. */
interface SettingArgument {
  /**
   * JSON Schema of the argument. It only informs the model, so read has to check the value itself.
   */
  schema: JsonObject
  /** Its type, for models that call tools within their reply. */
  hint: string
  /** Where it stands in a patch of the settings, as in "proxy.url". */
  place: string
  /** The value for the patch; throws what is wrong with one. */
  read: (value: unknown, name: string) => unknown
  /** What changes, for the user: never a secret. */
  phrase: (value: unknown) => string
}

// The list of languages is sorted for people who look for theirs; a model finds the common ones first.
const languages = supportedLocales.map(({ code }) => code)

/**
 * Anything but a real true gives the second text, a missing value or the text "true" included.
 */
const isTrue = (value: unknown, yes: string, no: string) => (value === true ? yes : no)
/**
 * Turns a list such as auto, http1 into 'auto'|'http1', the way a union is written in TypeScript.
 */
const quoted = (values: readonly unknown[]) => values.map((value) => `'${value}'`).join('|')

/**
 * The text is neither trimmed nor refused when empty, which proxyPassword relies on to clear a
 * password.
 */
function readText(value: unknown, name: string): string {
  if (!isText(value)) throw new Error(`${name} must be a string.`)
  return value
}
function readBoolean(value: unknown, name: string): boolean {
  if (typeof value !== 'boolean') throw new Error(`${name} must be a boolean.`)
  return value
}
/**
 * Also takes digits in a text, so "3000" becomes 3000. Blank text is turned into NaN first,
 * because Number('') is 0, and 0 means unlimited for the timeout. "1.5" and -1 are refused.
 */
function readWhole(value: unknown, name: string): number {
  const number = textOf(value).trim() === '' ? Number.NaN : Number(value)
  if (!Number.isInteger(number) || number < 0) throw new Error(`${name} must be a non-negative integer.`)
  return number
}
/**
 * Compares without conversion, so case and type have to match. The second argument is only the
 * wording for the error and has to be kept in step with the values by hand.
 */
const readOneOf = (values: readonly unknown[], choices: string) => (value: unknown, name: string) => {
  if (!values.includes(value)) throw new Error(`${name} must be ${choices}.`)
  return value
}

/**
 * Supplies the parts that depend on the type alone; an entry adds its own place and phrase.
 */
const boolean = (description: string): Pick<SettingArgument, 'schema' | 'hint' | 'read'> => ({
  schema: { type: 'boolean', description },
  hint: 'boolean',
  read: readBoolean,
})
/**
 * An entry that spreads this can replace the reader by naming its own after the spread, as
 * proxyUrl does; before it, the spread would win.
 */
const text = (description: string): Pick<SettingArgument, 'schema' | 'hint' | 'read'> => ({
  schema: { type: 'string', description },
  hint: 'string',
  read: readText,
})
/**
 * Brings no reader, so each entry that uses it has to state one.
 */
const choice = (values: readonly unknown[], description: string) => ({
  schema: { type: 'string', enum: values, description },
  hint: quoted(values),
})

/**
 * The keys do more than describe: they are also the fields that readCertificate copies and those
 * that the hint lists. A name added here is accepted in all three places.
 */
const certificateTexts = {
  port: 'Its port, if it is only for one.',
  certPath: 'Absolute path of the client certificate (.crt or .pem).',
  keyPath: 'Absolute path of its private key (.key).',
  pfxPath: 'Absolute path of a PKCS#12 bundle (.pfx or .p12).',
  passphrase: 'Passphrase of the key or the bundle.',
  id: 'Id of a certificate that is there already and to be updated.',
}
/**
 * Host stands apart from the other texts because it alone is required.
 */
const certificateSchema = {
  type: 'object',
  properties: Object.fromEntries(
    Object.entries({ host: 'Target host in lower case, without port.', ...certificateTexts }).map(
      ([name, description]) => [name, { type: 'string', description }],
    ),
  ),
  required: ['host'],
  additionalProperties: false,
}

/**
 * Models may send one value or a list; the code after this deals only with lists. An empty list
 * stays empty.
 */
const oneOrMany = (value: unknown): unknown[] => (Array.isArray(value) ? value : [value])

/**
 * Copies only the known fields, so anything else in the entry is dropped. A field that is not
 * given stays absent instead of being set to undefined, and one that is no text throws with its
 * name.
 */
function readCertificate(entry: unknown): JsonObject {
  if (!isRecord(entry)) throw new Error('addClientCertificate entries must be objects.')
  const certificate: JsonObject = { host: readText(entry.host, 'clientCertificate.host') }
  for (const name of Object.keys(certificateTexts)) {
    if (entry[name] !== undefined) certificate[name] = readText(entry[name], `clientCertificate.${name}`)
  }
  return certificate
}

/** As they would be stored: for which server, and from which files. */
const certificatesAs = (entries: readonly ClientCertificate[]): string =>
  entries
    .map(({ host, port, certPath, keyPath, pfxPath }) => {
      // A bundle takes precedence over a certificate with its key. Host api.example.com with port
      // 8443, /a.crt and /a.key gives "api.example.com:8443 (/a.crt, /a.key)". The passphrase is
      // left out on purpose, as this text is shown.
      const files = (pfxPath ? [pfxPath] : [certPath, keyPath]).filter(Boolean).join(', ')
      return `${port ? `${host}:${port}` : host} (${files})`
    })
    .join(', ')

/**
 * Asks the service on every call, so a description shows the certificates as they are at that
 * moment.
 */
const ownCertificates = () => settingsService.getSettings().tls.clientCertificates

/** Those that are there, which the model knows by their ids. */
const certificatesWith = (ids: readonly unknown[]): string =>
  certificatesAs(ownCertificates().filter(({ id }) => ids.includes(id)))

/** What can be set, in the order in which the user is told. */
export const settingArguments: Record<string, SettingArgument> = {
  language: {
    ...choice(['auto', '', ...languages], 'Language of the interface; "auto" or "" follows the system.'),
    place: 'language',
    // Both spellings of "follow the system" become the empty text, the one form that goes into the
    // patch.
    read: (value, name) => {
      if (value === 'auto' || value === '') return ''
      if (languages.some((code) => code === value)) return value
      throw new Error(`${name} must be 'auto'/'' (follow system) or one of ${languages.join(', ')}.`)
    },
    // Handles 'auto' as well as '', because a phrase is given the raw argument by describeSettings
    // but the stored value by describeSettingsNow.
    phrase: (value) => `language: ${value === '' || value === 'auto' ? 'system default' : textOf(value)}`,
  },
  requestTimeoutMs: {
    schema: {
      type: 'integer',
      minimum: 0,
      description: 'How long a request may take, in milliseconds; 0 means unlimited.',
    },
    hint: 'number (0 = unlimited)',
    place: 'requestTimeoutMs',
    read: readWhole,
    // Converts first, since the raw argument may still be a text: "0" reads as unlimited and
    // "30000" as 30000 ms.
    phrase: (value) => `request timeout: ${Number(value) === 0 ? 'unlimited' : `${Number(value)} ms`}`,
  },
  strictSSL: {
    ...boolean('Whether TLS certificates and their chain are verified.'),
    place: 'strictSSL',
    phrase: (value) => `TLS verification: ${isTrue(value, 'strict', 'disabled')}`,
  },
  followRedirects: {
    ...boolean('Whether HTTP redirects are followed.'),
    place: 'followRedirects',
    phrase: (value) => `redirects: ${isTrue(value, 'follow', 'off')}`,
  },
  maxRedirects: {
    schema: { type: 'integer', minimum: 0, maximum: 20 },
    hint: 'number',
    place: 'maxRedirects',
    read: readWhole,
    phrase: (value) => `max redirects: ${textOf(value)}`,
  },
  protocolVersion: {
    ...choice(protocolVersions, 'HTTP version of requests.'),
    place: 'protocolVersion',
    read: readOneOf(protocolVersions, 'one of "http1", "http2", "auto"'),
    phrase: (value) => `HTTP version: ${textOf(value)}`,
  },
  disableCookies: {
    ...boolean('Switches the lasting cookie jar off.'),
    place: 'disableCookies',
    // The setting is a negative one, so true is told as "disabled".
    phrase: (value) => `cookie jar: ${isTrue(value, 'disabled', 'enabled')}`,
  },
  proxyMode: {
    ...choice(proxyModes, 'Whether and which proxy is used.'),
    place: 'proxy.mode',
    read: readOneOf(proxyModes, 'one of "off", "system" or "custom"'),
    phrase: (value) => `proxy mode: ${textOf(value)}`,
  },
  proxyUrl: {
    ...text('Address of the custom proxy, for example a local address with a port.'),
    place: 'proxy.url',
    // Blank text or a value that is no text gives undefined, which buildSettingsPatch leaves out,
    // so the stored address is not touched.
    read: (value) => (isText(value) && value.trim()) || undefined,
    phrase: (value) => `proxy URL: ${withoutLogin(textOf(value).trim()) || 'none'}`,
  },
  proxyUsername: {
    ...text('User name for the proxy.'),
    place: 'proxy.username',
    read: textOf,
    phrase: (value) => `proxy username: ${textOf(value) || 'none'}`,
  },
  proxyPassword: {
    ...text('Password for the proxy; the empty text clears it.'),
    place: 'proxy.password',
    // Says only that a password is set or cleared. The value itself must stay out, as this text is
    // shown to the user.
    phrase: (value) => (value === '' ? 'no proxy password' : 'proxy password'),
  },
  proxyBypass: {
    ...text('Hosts that go past the proxy, with commas between them.'),
    place: 'proxy.bypass',
    read: textOf,
    phrase: (value) => `proxy bypass list: ${textOf(value) || 'empty'}`,
  },
  tlsCaEnabled: {
    ...boolean('Whether certificate authorities of a file of your own are trusted.'),
    place: 'tls.caEnabled',
    phrase: (value) => `custom CA: ${isTrue(value, 'enabled', 'disabled')}`,
  },
  tlsCaCertPath: {
    ...text('Absolute path of that file (.pem).'),
    place: 'tls.caCertPath',
    phrase: (value) => `custom CA certificate path: ${textOf(value) || 'none'}`,
  },
  addClientCertificate: {
    schema: {
      anyOf: [certificateSchema, { type: 'array', items: certificateSchema }],
      description:
        'Client certificates (mTLS) to add; each needs a host and either certPath with keyPath, or pfxPath.',
    },
    hint: `{ host: string, ${Object.keys(certificateTexts)
      .map((name) => `${name}?: string`)
      .join(', ')} } | object[]`,
    place: 'tls.addClientCertificates',
    read: (value) => oneOrMany(value).map(readCertificate),
    // The raw argument is normalized first, so the user reads the entries as they would be stored.
    // When an id belongs to a certificate that is already there, the old one is named after "in
    // place of"; otherwise that part is empty and disappears.
    phrase(value) {
      const added = normalizeClientCertificates(oneOrMany(value))
      const replaced = certificatesWith(added.map(({ id }) => id))
      return `client certificate for ${certificatesAs(added)}${replaced && `, in place of ${replaced}`}`
    },
  },
  removeClientCertificateId: {
    schema: {
      anyOf: [{ type: 'string' }, { type: 'array', items: { type: 'string' } }],
      description: 'Ids of client certificates to remove.',
    },
    hint: 'string | string[]',
    place: 'tls.removeClientCertificateIds',
    // A single id becomes a list of one, so the patch holds a list in either case.
    read: (value, name) => oneOrMany(value).map((id) => readText(id, name)),
    // Ids that match no certificate add nothing, which leaves the bare words without "for".
    phrase: (value) =>
      ['remove client certificate', certificatesWith(oneOrMany(value))].filter(Boolean).join(' for '),
  },
  clearClientCertificates: {
    ...boolean('Removes every client certificate.'),
    place: 'tls.clearClientCertificates',
    // For false the phrase is empty, and describeSettings drops it, as nothing would be cleared.
    phrase: (value) =>
      isTrue(value, `clear all client certificates: ${certificatesAs(ownCertificates())}`, ''),
  },
}

/** Where the certificates stand that these places of a patch change. */
const placeInSettings = (place: string): string =>
  place.includes('ClientCertificate') ? 'tls.clientCertificates' : place

/** The settings that the arguments would change, as they are now. */
export const settingsNow = (args: JsonObject): [place: string, value: unknown][] =>
  [...new Set(given(args).map(([, { place }]) => placeInSettings(place)))].map((place) => [
    place,
    valueAt(settingsService.getSettings(), place.split('.')),
  ])

/** The same for the user. Those that a certificate takes the place of stand beside it. */
export const describeSettingsNow = (args: JsonObject): string =>
  given(args)
    .filter(([, { place }]) => placeInSettings(place) === place)
    .map(([, { place, phrase }]) => phrase(valueAt(settingsService.getSettings(), place.split('.'))))
    .filter(Boolean)
    .join('; ')

/**
 * Builds the nested object from pairs of place and value, the same shape of pairs that settingsNow
 * returns. "proxy.mode" with "custom" and "strictSSL" with true give { proxy: { mode: "custom" },
 * strictSSL: true }.
 */
export function patchOf(values: readonly (readonly [place: string, value: unknown])[]): JsonObject {
  const patch: JsonObject = {}
  for (const [place, value] of values) {
    // Reversed, the last name comes first: "proxy.url" gives key "url" and part "proxy", while
    // "language" leaves part undefined. Places may therefore have two levels at most; in a deeper
    // one the outer names would be lost.
    const [key, part] = place.split('.').reverse() as [string, string?]
    // Spreads what the part already holds, or a second proxy setting would wipe out the first.
    if (part) patch[part] = { ...recordOf(patch[part]), [key]: value }
    else patch[key] = value
  }
  return patch
}

/**
 * Goes through the table and not through the arguments, which fixes the order and skips names that
 * are no settings. Only undefined counts as not given; null, false and the empty text are passed
 * on.
 */
const given = (args: JsonObject) =>
  Object.entries(settingArguments).filter(([name]) => args[name] !== undefined)

/** What the arguments change, as the settings take it; throws what is wrong with the first that is no good. */
export function buildSettingsPatch(args: JsonObject): JsonObject {
  // Every value is read before the patch is built, so one bad argument means no patch at all and
  // not half of one.
  const values = given(args).map(([name, { place, read }]) => [place, read(args[name], name)] as const)
  // Undefined is how a reader says that there is nothing to change; false, 0 and '' are real
  // values and stay.
  const patch = patchOf(values.filter(([, value]) => value !== undefined))
  if (Object.keys(patch).length > 0) return patch
  throw new Error(
    'Provide at least one setting to update: language, timeout, SSL/redirect/cookie flags, protocol version, proxy or TLS.',
  )
}

/**
 * Works on the arguments as given, without reading them first, so a phrase has to cope with values
 * that a reader would refuse.
 */
export const describeSettings = (args: JsonObject): string =>
  given(args)
    .map(([name, { phrase }]) => phrase(args[name]))
    .filter(Boolean)
    .join('; ')
