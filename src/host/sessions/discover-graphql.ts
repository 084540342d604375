/*
 * Posts the standard introspection query to a GraphQL server and returns the schema from its
 * answer. The connection is opened for this one request and closed whether it succeeds or fails.
 * An answer without a schema becomes an error that says what came instead, in the server's own
 * words where it gave some.
 */
import { getIntrospectionQuery } from 'graphql'
import { isRecord } from '../../base/record'
import { isWebPage } from '../../base/web-page'
import type { DiscoverOptions } from '../../bridge/services/discovery'
import type { DiscoveryResult } from '../../request/model/discovery-result'
import type { Routed } from '../../request/model/transport-options'
import { openFetch } from '../network/open-fetch'
import { readText } from '../network/read-text'

const largestSchema = 32 * 1024 * 1024

type GraphqlServer = Extract<DiscoverOptions, { endpoint: string }>

export async function discoverGraphql(
  { endpoint, headers = {}, network }: Routed<GraphqlServer>,
  stopped: AbortSignal,
): Promise<DiscoveryResult> {
  const url = new URL(endpoint)
  const way = await openFetch(url, network)
  try {
    const sent = new Headers({ 'Content-Type': 'application/json', Accept: 'application/json' })
    // One by one: the user's may differ in their letters' case alone.
    for (const [name, value] of Object.entries(headers)) sent.set(name, value)
    const response = await way.fetch(url, {
      method: 'POST',
      headers: sent,
      body: JSON.stringify({ query: getIntrospectionQuery() }),
      signal: stopped,
    })
    // The body is awaited inside the try, so the connection is not closed before it has been read.
    return { introspection: { raw: schemaIn(await readText(response, largestSchema), response) } }
  } finally {
    way.close()
  }
}

function schemaIn(text: string, { status, statusText }: Response): Record<string, unknown> {
  let answer: unknown
  try {
    answer = JSON.parse(text)
  } catch {
    if (isWebPage(text)) throw new Error('A web page came back in place of JSON.')
    throw new Error(`The server did not answer with JSON (HTTP ${status} ${statusText}).`)
  }
  // Valid JSON that is no record, such as null, counts as an empty answer and ends in the error
  // below.
  const { data, errors } = isRecord(answer) ? answer : {}
  // A schema is taken even if errors came with it.
  if (isRecord(data) && isRecord(data.__schema)) return data.__schema
  const problem: unknown = Array.isArray(errors) ? errors[0]?.message : undefined
  throw new Error(
    typeof problem === 'string' ? problem : `The server answered without a schema (HTTP ${status}).`,
  )
}
