/*
 * Turns a failed request into text for people: lines to copy, a prompt for the assistant, and a
 * shown error with a plain explanation put first where one fits. Each of these passes the message
 * through redactSecrets, and the URL too where it takes one. The method follows one shared rule,
 * and explanations come from an ordered list of patterns matched against the error text.
 */
import { redactSecrets } from './redact-secrets'
import { isLocalFileError } from './request-error'
import type { Translate } from './translate'

export interface FailedRequest {
  protocol?: string
  method?: string
  url?: string
  /**
   * Raw text, so a new reader of this field has to redact it as the functions below do.
   */
  message: string
  code?: string
}

const methodProtocols = ['http', 'https', 'graphql', 'sse']
const nothing = '—'
/**
 * Undefined, empty and blank text become the dash instead of going to redactSecrets.
 */
const shown = (text = ''): string => (text.trim() ? redactSecrets(text) : nothing)

/** The method, where the protocol lets the user choose one. */
export function displayMethod(protocol?: string, method?: string): string | undefined {
  // An absent protocol does not hide the method; only a named one outside the list does, whatever
  // its case: "GRPC" with POST gives undefined.
  if (protocol && !methodProtocols.includes(protocol.toLowerCase())) return undefined
  return method?.trim() || undefined
}

/** What "Copy error" copies. */
export function troubleshootText({ protocol, method, url, message }: FailedRequest): string {
  const verb = displayMethod(protocol, method)
  // Without a method its line is left out, whereas the prompt puts a dash there.
  return [
    `Protocol: ${protocol?.trim() ? protocol : nothing}`,
    ...(verb ? [`Method: ${verb.toUpperCase()}`] : []),
    `URL: ${shown(url)}`,
    `Error: ${redactSecrets(message)}`,
  ].join('\n')
}

/** What the assistant is asked. */
export const troubleshootPrompt = (
  translate: Translate,
  { protocol, method, url, message }: FailedRequest,
): string =>
  translate('responseError.troubleshootPrompt', {
    protocol: protocol?.trim() ? protocol : nothing,
    method: displayMethod(protocol, method)?.toUpperCase() ?? nothing,
    url: shown(url),
    message: redactSecrets(message),
  })

const isProxyError = (text: string): boolean => /\bproxy\b/i.test(text)

/**
 * The first match wins, so the order decides for a text that fits several entries: hungUp is
 * reached only when nothing above it matched.
 */
const explanations: [(text: string) => boolean, { key: string }][] = [
  [isLocalFileError, { key: 'responseError.localFileUnavailable' }],
  [(text) => /\b407\b/.test(text) && isProxyError(text), { key: 'responseError.proxyPassword' }],
  [(text) => /passphrase does not open/i.test(text), { key: 'responseError.passphrase' }],
  [(text) => /\bweb page\b|content type: text\/html/i.test(text), { key: 'responseError.signInPage' }],
  [
    (text) =>
      /\b(?:TLSV1_ALERT_CERTIFICATE_REQUIRED|ERR_SSL_TLSV13_ALERT_CERTIFICATE_REQUIRED)\b/.test(text) ||
      /tlsv1 alert certificate required/i.test(text),
    { key: 'responseError.clientCertificateRequired' },
  ],
  [
    (text) =>
      /self[ _-]signed[ _-]certificate|unable to verify|unable to get local issuer|cert_has_expired|certificate has expired|err_tls_cert_altname_invalid/i.test(
        text,
      ),
    { key: 'responseError.certificateRejected' },
  ],
  [(text) => /\beconnrefused\b/i.test(text), { key: 'responseError.connectionRefused' }],
  [(text) => /proxy .* which the settings do not use/i.test(text), { key: 'responseError.unusedProxy' }],
  [(text) => /\b(?:enotfound|eai_again)\b/i.test(text), { key: 'responseError.hostNotFound' }],
  [(text) => /wrong.version.number/i.test(text), { key: 'responseError.noTls' }],
  [(text) => /parse error: expected http/i.test(text), { key: 'responseError.notHttp' }],
  [(text) => /socket hang up/i.test(text), { key: 'responseError.hungUp' }],
]

/** Of the sentence that explains a failed connection in plain words, where its cause is known. */
export const connectionErrorKey = (text: string): string | undefined =>
  explanations.find(([matches]) => matches(text))?.[1].key

/** The text of a failed connection, fit to be shown, after a sentence in plain words where the cause is known. */
export function explainConnectionError(text: string, translate: Translate): string {
  // Looked up in the raw text, so what redaction cuts out cannot change which explanation is
  // found.
  const key = connectionErrorKey(text)
  const open = redactSecrets(text)
  return key ? `${translate(key)}\n${open}` : open
}
