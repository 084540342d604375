import { bytesOf } from '../../base/base64'
import { textOf } from '../../base/record'
import { downloadFile } from '../../platform/files/download'
import type { DebugResponse } from '../../request/model/debug-response'

const header = ({ headers }: DebugResponse, wanted: string): string =>
  textOf(Object.entries(headers).find(([name]) => name.toLowerCase() === wanted)?.[1])

/** As its server calls it, else after the end of its address. */
export function nameOfAnswer(response: DebugResponse, url: string): string {
  const disposition = header(response, 'content-disposition')
  const [, encoded] = /filename\*\s*=\s*[\w-]*'[^']*'([^;\s]+)/i.exec(disposition) ?? []
  const [, given] = /filename\s*=\s*"?([^";]+)/i.exec(disposition) ?? []
  const [, last] = /([^/?#]+)\/*(?:[?#].*)?$/.exec(url.replace(/^[a-z]+:\/\/[^/]*/i, '')) ?? []
  const name = decoded(encoded ?? given ?? last ?? '')
  // It names a file, never a folder.
  return name.replace(/[/\\:*?"<>|\p{Cc}]+/gu, '_').replace(/^\.+/, '') || 'answer'
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Saves an answer as a file, with the very bytes that came. */
export function downloadAnswer(response: DebugResponse, url: string): void {
  const { body, media, bytes = media?.slice(media.indexOf(',') + 1) } = response
  const type = header(response, 'content-type') || 'application/octet-stream'
  downloadFile(nameOfAnswer(response, url), [bytes === undefined ? body : bytesOf(bytes)], type)
}
