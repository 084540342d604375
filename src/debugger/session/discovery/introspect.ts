/*
 * Posts the standard introspection query to a GraphQL endpoint and resolves with the raw
 * `__schema` object. An answer without a usable schema becomes an exception, with the server's own
 * message where it gave one.
 */
import { getIntrospectionQuery } from 'graphql'
import { isRecord } from '../../../base/record'
import type { DiscoveryResult } from '../../../request/model/discovery-result'
import { parseJsonOrRequestError } from '../../../request/model/parse-json'
import type { Translate } from '../../../request/model/translate'

const longestSchema = 4 * 1024 * 1024

/** Asks a GraphQL server for its schema, from the page itself. */
export async function introspect(
  url: string,
  headers: Record<string, string>,
  signal: AbortSignal,
  t: Translate,
): Promise<DiscoveryResult> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify({ query: getIntrospectionQuery() }),
    signal,
    credentials: 'omit',
  })
  const text = await response.text()
  // Counts UTF-16 units, not bytes, once the whole body has been read but before it is parsed.
  if (text.length > longestSchema) throw new Error(t('debug.discovery.schemaTooLarge'))
  const answer = parseJsonOrRequestError(text, t)
  // An answer that is valid JSON but no record, such as null, becomes `{}`, so that taking it
  // apart cannot throw.
  const { data, errors } = isRecord(answer) ? answer : {}
  if (response.ok && isRecord(data) && isRecord(data.__schema))
    return { introspection: { raw: data.__schema } }
  const problem: unknown = Array.isArray(errors) ? errors[0]?.message : undefined
  throw new Error(typeof problem === 'string' ? problem : t('debug.discovery.introspectionFailed'))
}
