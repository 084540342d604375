import { textBlob } from '../../base/text-blob'
import { isSignInPage, isWebPage } from '../../base/web-page'
import { askPublicly } from '../../platform/ask-publicly'
import { MAX_IMPORT_BYTES } from './import-format'

export class UrlImportError extends Error {
  override readonly name = 'UrlImportError'

  constructor(
    readonly code: 'url' | 'request' | 'too_large' | 'timeout' | 'web_page' | 'sign_in',
    readonly details: {
      status?: number
      /** Where the address leads instead. */
      location?: string
      /** What the system says about a connection that failed. */
      reason?: string
      /** The browser got nothing that this page may read, and doesn't say why. */
      isUnread?: boolean
    } = {},
  ) {
    super(code)
  }
}

export const downloadTimeoutMs = 15_000
const accepted = 'application/json, application/yaml, text/yaml, text/plain'

/** Fetches a document as a file. Fails with a `UrlImportError`, or as aborted. */
export async function downloadImportFile(address: string, signal: AbortSignal): Promise<File> {
  const text = address.trim()
  const url = URL.canParse(text) ? new URL(text) : undefined
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) throw new UrlImportError('url')
  signal.throwIfAborted()
  const content = await (window.protocolApi && window.sessionApi ? downloadByHost : downloadByPage)(
    url,
    signal,
  )
  if (isWebPage(content)) throw new UrlImportError(isSignInPage(content) ? 'sign_in' : 'web_page')
  const file = new File([await textBlob(content)], nameOf(url), { type: 'text/plain' })
  signal.throwIfAborted()
  if (file.size > MAX_IMPORT_BYTES) throw new UrlImportError('too_large')
  return file
}

async function downloadByHost(url: URL, signal: AbortSignal): Promise<string> {
  const limits = { timeoutMs: downloadTimeoutMs, maxResponseSize: MAX_IMPORT_BYTES }
  const answer = await askPublicly(url, { accept: accepted, ...limits }, signal)
  signal.throwIfAborted()
  const { response, error } = answer.result ?? {}
  if (error?.code === 'maxResponseSize') throw new UrlImportError('too_large')
  if (error?.code === 'timeout') throw new UrlImportError('timeout')
  if (!response || answer.error || error) {
    throw new UrlImportError('request', { reason: answer.error ?? error?.message })
  }
  const { status, headers, body } = response
  if (status < 200 || status > 299) {
    const [location] = Object.entries(headers).flatMap(([name, value]) =>
      /^location$/i.test(name) ? value : [],
    )
    const target = location && URL.canParse(location, url) ? new URL(location, url).href : undefined
    throw new UrlImportError('request', { status, location: target })
  }
  return body
}

async function downloadByPage(url: URL, signal: AbortSignal): Promise<string> {
  const response = await fetch(url, { signal, credentials: 'omit', redirect: 'error' }).catch(() => {
    signal.throwIfAborted()
    throw new UrlImportError('request', { isUnread: true })
  })
  const reader = response.body?.getReader()
  try {
    if (!response.ok) throw new UrlImportError('request', { status: response.status })
    if (!reader) throw new UrlImportError('request')
    const decoder = new TextDecoder()
    let text = ''
    let size = 0
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return text + decoder.decode()
      size += value.length
      if (size > MAX_IMPORT_BYTES) throw new UrlImportError('too_large')
      text += decoder.decode(value, { stream: true })
    }
  } finally {
    void reader?.cancel().catch(() => {})
  }
}

function nameOf({ pathname }: URL): string {
  const segment = pathname.slice(pathname.lastIndexOf('/') + 1)
  let name = segment
  try {
    name = decodeURIComponent(segment)
  } catch {
    // It stays as it was written.
  }
  if (!name) return 'import.yaml'
  return /\.(?:json|ya?ml)$/i.test(name) ? name : `${name}.yaml`
}
