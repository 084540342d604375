import { isRecord, type JsonObject } from '../../base/record'
import { isSupportedLocale } from '../../locales/supported-locales'
import { withoutLogin } from '../../request/model/proxy-address'
import {
  type AppSettings,
  type ClientCertificate,
  normalizeClientCertificates,
  normalizeSettings,
  protocolVersions,
  proxyModes,
} from './app-settings'

const isBoolean = (value: unknown) => typeof value === 'boolean'
const isText = (value: unknown) => typeof value === 'string'
/** Whoever writes a patch may write a number as text. */
const isWholeNumber = (value: unknown) =>
  !(typeof value === 'object' && value !== null) && Number.isInteger(Number(value)) && Number(value) >= 0

const rules: [field: string, accepts: (value: unknown) => boolean, demand: string][] = [
  [
    'language',
    (value) => value === '' || isSupportedLocale(value),
    'must be "" (follow system) or a supported language code.',
  ],
  ['requestTimeoutMs', isWholeNumber, 'must be a non-negative integer.'],
  ['strictSSL', isBoolean, 'must be a boolean.'],
  ['followRedirects', isBoolean, 'must be a boolean.'],
  ['maxRedirects', isWholeNumber, 'must be a non-negative integer.'],
  [
    'protocolVersion',
    (value) => protocolVersions.includes(value),
    'must be one of "http1", "http2", "auto".',
  ],
  ['disableCookies', isBoolean, 'must be a boolean.'],
  ['proxy.mode', (value) => proxyModes.includes(value), 'must be one of "off", "system", "custom".'],
  ['proxy.url', isText, 'must be a string.'],
  ['proxy.username', isText, 'must be a string.'],
  ['proxy.password', isText, 'must be a string.'],
  ['proxy.bypass', isText, 'must be a string.'],
  ['tls.caEnabled', isBoolean, 'must be a boolean.'],
  ['tls.caCertPath', isText, 'must be a string.'],
]

/** The settings with a partial change from outside applied; throws one sentence when the change isn't sound. */
export function applySettingsPatch(settings: AppSettings, patch: unknown): AppSettings {
  if (!isRecord(patch)) throw new Error('Settings patch must be an object.')
  for (const part of ['proxy', 'tls']) {
    if (patch[part] !== undefined && !isRecord(patch[part])) throw new Error(`${part} must be an object.`)
  }
  const next: JsonObject = structuredClone(settings)
  for (const [field, accepts, demand] of rules) {
    const [name, part] = field.split('.').reverse() as [string, string?]
    const source = (part ? patch[part] : patch) as JsonObject | undefined
    const value = source?.[name]
    if (value === undefined) continue
    if (!accepts(value)) throw new Error(`${field} ${demand}`)
    const target = (part ? next[part] : next) as JsonObject
    target[name] = accepts === isWholeNumber ? Number(value) : value
  }
  if (patch.tls) {
    const tls = next.tls as AppSettings['tls']
    tls.clientCertificates = patchCertificates(tls.clientCertificates, patch.tls as JsonObject)
  }
  return normalizeSettings(next)
}

function patchCertificates(current: ClientCertificate[], patch: JsonObject): ClientCertificate[] {
  const removed = patch.removeClientCertificateIds || []
  const added = patch.addClientCertificates || []
  const { clientCertificates: replacement } = patch
  if (!Array.isArray(removed)) throw new Error('tls.removeClientCertificateIds must be an array.')
  if (!Array.isArray(added)) throw new Error('tls.addClientCertificates must be an array.')
  const usable = normalizeClientCertificates(added)
  if (usable.length !== added.length) {
    throw new Error('Each client certificate needs a host and either certPath+keyPath or pfxPath.')
  }
  if (replacement !== undefined) {
    if (!Array.isArray(replacement)) throw new Error('tls.clientCertificates must be an array.')
    return normalizeClientCertificates(replacement)
  }

  const gone = new Set(removed.map(String))
  const list = patch.clearClientCertificates === true ? [] : current.filter(({ id }) => !gone.has(id))
  usable.forEach((entry, index) => {
    const known = list.findIndex(({ id }) => id === entry.id)
    if (known === -1) list.push(entry)
    else {
      // Whoever edits an entry has never seen its passphrase.
      const keepsPassphrase = (added[index].passphrase ?? null) === null
      list[known] = keepsPassphrase ? { ...entry, passphrase: list[known]!.passphrase } : entry
    }
  })
  return list
}

/** The settings as the assistant may read them: whether a secret is set, never the secret. */
export function toPublicSettings(settings: AppSettings) {
  const { proxy, tls, shortcuts, ...choices } = settings
  const { password, ...openProxy } = proxy
  return {
    ...choices,
    shortcuts: { ...shortcuts },
    proxy: { ...openProxy, url: withoutLogin(openProxy.url), hasPassword: password !== '' },
    tls: {
      ...tls,
      clientCertificates: tls.clientCertificates.map(({ passphrase, ...entry }) => ({
        ...entry,
        hasPassphrase: passphrase !== '',
      })),
    },
  }
}

export type PublicSettings = ReturnType<typeof toPublicSettings>
