import { tryJson } from '../../base/try-json'
import type { Expected, ExpectedPart } from './cases'
import type { Received } from './receiving-server'

/** Where what arrived is not what a program was to send. */
export function differences(expected: Expected, received: Received[]): string[] {
  const [request, ...others] = received
  if (!request) return ['nothing arrived']
  const { method, url, headers, body } = request
  const found: string[] = others.length > 0 ? [`${received.length} requests arrived`] : []
  const compare = (what: string, actual: unknown, wanted: unknown) => {
    const [is, should] = [actual, wanted].map((value) => JSON.stringify(value))
    if (is !== should) found.push(`${what} is ${is}, not ${should}`)
  }
  compare('method', method, expected.method)
  compare('URL', readUrl(url), readUrl(expected.url))
  for (const [name, value] of Object.entries(expected.headers ?? {})) {
    compare(
      name,
      headers[name]?.toString().replace(/; ?charset=utf-8$/i, ''),
      value.replace(/; charset=utf-8$/, ''),
    )
  }
  if (expected.text !== undefined) compare('body', readText(body.toString()), readText(expected.text))
  if (expected.form) compare('form', [...new URLSearchParams(body.toString())], expected.form)
  if (expected.parts)
    compare('parts', inOrder(readParts(headers['content-type'], body)), inOrder(expected.parts))
  return found
}

/** Where JSON has blanks makes no difference. */
const readText = (text: string): unknown => tryJson(text) ?? text

/** Clients differ in what they encode without need. */
function readUrl(url: string) {
  const [path = '', query] = url.split(/\?(.*)/s)
  return { path: path.split('/').map(decodeURIComponent), query: [...new URLSearchParams(query)] }
}

/** Some clients send the texts before the files, and each has its own way with quotes in names. */
const inOrder = (parts: ExpectedPart[]): ExpectedPart[] =>
  parts
    .map((part) => ({ ...part, name: part.name.replace(/%22|["\\]/g, '') }))
    .sort((a, b) => a.name.localeCompare(b.name))

function readParts(type = '', body: Buffer): ExpectedPart[] {
  const [, boundary] = /^multipart\/form-data; ?boundary="?([^";]+)/i.exec(type) ?? []
  if (!boundary) return []
  return `\r\n${body.toString('latin1')}`
    .split(`\r\n--${boundary}`)
    .slice(1, -1)
    .map((part) => {
      const end = part.indexOf('\r\n\r\n')
      const head = part.slice(0, end)
      const read = (pattern: RegExp) => pattern.exec(head)?.[1]
      const encodedName = read(/; ?name\*=utf-8''([^\r;]*)/i) ?? ''
      const type = (read(/^content-type: *(.*?)\r?$/im) ?? '').replace(/; ?charset=utf-8$/i, '')
      const fileName = read(/; ?filename="?([^"\r]*)/i)
      const content = Buffer.from(part.slice(end + 4), 'latin1').toString()
      const name = read(/; ?name=("(?:[^"\\]|\\.)*"|[^\r;]*)/i) ?? decodeURIComponent(encodedName)
      return {
        name,
        // The web's forms know only one kind of line end.
        content: fileName === undefined ? content.replaceAll('\r\n', '\n') : content,
        // Programs for a page can give only files a type: a text is called as its field there.
        ...(fileName === undefined || fileName === name.replaceAll('"', '')
          ? !/^(text\/plain|$)/.test(type) && { type }
          : { file: { name: fileName, type } }),
      }
    })
}
