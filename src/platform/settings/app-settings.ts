import { newId } from '../../base/id'
import { isRecord, recordOf } from '../../base/record'
import { isSupportedLocale } from '../../locales/supported-locales'
import { type ShortcutMap, shortcutActionIds } from '../shortcuts/catalogue'
import { isBindable } from '../shortcuts/combo'

export type ProtocolVersion = 'http1' | 'http2' | 'auto'
export type ProxyMode = 'off' | 'system' | 'custom'

export type ProxySettings = {
  mode: ProxyMode
  url: string
  username: string
  password: string
  /** Hosts that skip the proxy, one per line, as typed. */
  bypass: string
}

/** A certificate for mutual TLS with one host: a pair of files, or a bundle that holds both. */
export type ClientCertificate = {
  id: string
  /** Lower case; "*" stands for every host. */
  host: string
  /** Empty for any port. */
  port: string
  certPath: string
  keyPath: string
  pfxPath: string
  passphrase: string
}

export type TlsSettings = {
  caEnabled: boolean
  caCertPath: string
  clientCertificates: ClientCertificate[]
}

export type AppSettings = {
  usageStatistics: boolean
  /** Empty follows the system. */
  language: string
  /** 0 waits for ever. */
  requestTimeoutMs: number
  strictSSL: boolean
  followRedirects: boolean
  maxRedirects: number
  protocolVersion: ProtocolVersion
  disableCookies: boolean
  proxy: ProxySettings
  tls: TlsSettings
  /** The user's own keys; an action that isn't here keeps its default. */
  shortcuts: ShortcutMap
}

export const protocolVersions: readonly unknown[] = ['http1', 'http2', 'auto'] satisfies ProtocolVersion[]
export const proxyModes: readonly unknown[] = ['off', 'system', 'custom'] satisfies ProxyMode[]
export const longestTimeoutMs = 600_000
export const mostRedirects = 100

const text = (value: unknown) => (typeof value === 'string' ? value : '')

const wholeUpTo = (most: number, value: unknown, otherwise: number) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0
    ? Math.min(Math.trunc(value), most)
    : otherwise

/** A complete record of valid values, whatever was stored or sent. */
export function normalizeSettings(value: unknown): AppSettings {
  const given = recordOf(value)
  const proxy = recordOf(given.proxy)
  const tls = recordOf(given.tls)
  return {
    usageStatistics: given.usageStatistics === undefined || given.usageStatistics === true,
    language: isSupportedLocale(given.language) ? given.language : '',
    requestTimeoutMs: wholeUpTo(longestTimeoutMs, given.requestTimeoutMs, 30_000),
    strictSSL: given.strictSSL !== false,
    followRedirects: given.followRedirects !== false,
    maxRedirects: wholeUpTo(mostRedirects, given.maxRedirects, 10),
    protocolVersion: protocolVersions.includes(given.protocolVersion)
      ? (given.protocolVersion as ProtocolVersion)
      : 'http1',
    disableCookies: given.disableCookies === true,
    proxy: {
      mode: proxyModes.includes(proxy.mode) ? (proxy.mode as ProxyMode) : 'off',
      url: text(proxy.url),
      username: text(proxy.username),
      password: text(proxy.password),
      bypass: text(proxy.bypass),
    },
    tls: {
      caEnabled: tls.caEnabled === true,
      caCertPath: text(tls.caCertPath),
      clientCertificates: tls.clientCertificates
        ? normalizeClientCertificates(tls.clientCertificates)
        : certificateOfOldRecord(tls),
    },
    shortcuts: normalizeShortcutOverrides(given.shortcuts),
  }
}

export const defaultSettings = normalizeSettings({})

/** Early records held one certificate in three fields. */
function certificateOfOldRecord(tls: Record<string, unknown>): ClientCertificate[] {
  if (!tls.clientCertPath && !tls.clientKeyPath) return []
  return [
    {
      id: newId(),
      host: '*',
      port: '',
      certPath: text(tls.clientCertPath),
      keyPath: text(tls.clientKeyPath),
      pfxPath: '',
      passphrase: text(tls.clientPassphrase),
    },
  ]
}

/** People write "https://api.example:8443" where a name and a port are asked for. */
function serverIn(typed: string, port: string) {
  const address = /^(?:https?:\/\/)?(\[[^\]]*\]|[^/?#:]*)(?::(\d+))?(?:[/?#].*)?$/.exec(typed)
  return address ? { host: address[1]!, port: port || (address[2] ?? '') } : { host: typed, port }
}

/** Keeps the entries that can be used: with a host, and a certificate or a bundle. */
export function normalizeClientCertificates(value: unknown): ClientCertificate[] {
  if (!Array.isArray(value)) return []
  return value
    .filter(isRecord)
    .map((entry) => ({
      id: text(entry.id) || newId(),
      ...serverIn(text(entry.host).trim().toLowerCase(), text(entry.port).trim()),
      certPath: text(entry.certPath),
      keyPath: text(entry.keyPath),
      pfxPath: text(entry.pfxPath),
      passphrase: text(entry.passphrase),
    }))
    .filter(({ host, certPath, pfxPath }) => host && (certPath || pfxPath))
}

export function normalizeShortcutOverrides(value: unknown): ShortcutMap {
  const kept: ShortcutMap = {}
  for (const [id, combo] of Object.entries(recordOf(value))) {
    if (!shortcutActionIds.has(id) || typeof combo !== 'string') continue
    const parts = combo
      .trim()
      .toLowerCase()
      .split('+')
      .map((part) => part.trim())
    const unbound = parts.length === 1 && parts[0] === ''
    if (unbound || isBindable(parts.join('+'))) kept[id] = parts.join('+')
  }
  return kept
}
