import { isRecord, type JsonObject } from '../../../base/record'
import { readPairs } from '../read-address'
import type { SourceRequest } from '../source-api'
import { fieldsOf, recordsOf, textOf } from './read-fields'

/** One text, or an object with the text and its pieces. */
export function readUrl(url: unknown): Pick<SourceRequest, 'url' | 'query' | 'querystring' | 'pathValues'> {
  const pieces = isRecord(url) ? url : {}
  const [, target = '', written] = /^([^?#]*)(?:\?([^#]*))?/.exec(
    (isRecord(url) ? textOf(url.raw) || assemble(url) : textOf(url)).trim(),
  )!
  const listed = recordsOf(pieces.query)
  // The text leaves out what is switched off.
  const sent = listed.filter(({ disabled }) => disabled !== true)
  const querystring = sent.length > 0 ? sent.map(pairOf).join('&') : listed.length > 0 ? undefined : written
  return {
    url: target,
    // Version 2.0 names them by their id, which is none in 2.1.
    pathValues: fieldsOf(recordsOf(pieces.variable).map((each) => ({ ...each, key: each.key ?? each.id }))),
    query: listed.length > 0 ? fieldsOf(listed).filter(({ name }) => name) : readPairs(written ?? ''),
    ...(querystring !== undefined && { querystring }),
  }
}

/** "?wsdl" has no value, "?a=" an empty one. */
const pairOf = ({ key, value }: JsonObject): string =>
  textOf(key) + (value === undefined || value === null ? '' : `=${textOf(value)}`)

function assemble({ protocol, host, port, path }: JsonObject): string {
  const joined = (value: unknown, by: string) =>
    [value]
      .flat()
      .map((piece) => textOf(isRecord(piece) ? piece.value : piece))
      .join(by)
  const scheme = protocol ? `${textOf(protocol).replace(/:?\/*$/, '')}://` : ''
  return `${scheme}${joined(host, '.')}${port ? `:${textOf(port)}` : ''}/${joined(path, '/').replace(/^\//, '')}`
}
