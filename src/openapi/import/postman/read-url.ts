import { isRecord, type JsonObject } from '../../../base/record'
import type { SourceRequest } from '../source-api'
import { fieldsOf, textOf } from './read-fields'

/** One text, or an object with the text and its pieces. */
export function readUrl(url: unknown): Pick<SourceRequest, 'url' | 'query' | 'pathValues'> {
  if (!isRecord(url)) return { url: textOf(url) }
  return {
    url: textOf(url.raw) || assemble(url),
    pathValues: fieldsOf(url.variable),
    // The text leaves out what is switched off.
    ...(Array.isArray(url.query) && { query: fieldsOf(url.query).filter(({ name }) => name) }),
  }
}

function assemble({ protocol, host, port, path }: JsonObject): string {
  const joined = (value: unknown, by: string) =>
    [value]
      .flat()
      .map((piece) => textOf(isRecord(piece) ? piece.value : piece))
      .join(by)
  const scheme = protocol ? `${textOf(protocol).replace(/:?\/*$/, '')}://` : ''
  return `${scheme}${joined(host, '.')}${port ? `:${textOf(port)}` : ''}/${joined(path, '/').replace(/^\//, '')}`
}
