/*
 * Looks up a renderer by language and client, settles which request it gets, and joins the lines
 * it returns into one text. The lookup table is built once, when the module loads. The lookup
 * comes before the request is settled, so an unsupported language is reported even if the document
 * is faulty too.
 */
import { normalize, type OperationToSample } from './normalize'
import type { SnippetRequest } from './request'
import { targets } from './targets'

interface SampleTarget {
  language: string
  client: string
}

type SampleOptions = SampleTarget &
  ({ request: SnippetRequest } | (OperationToSample & { request?: undefined }))

/** The targets in the order in which they are offered. */
export const listTargets = (): SampleTarget[] =>
  Object.entries(targets).flatMap(([language, clients]) =>
    Object.keys(clients).map((client) => ({ language, client })),
  )

/**
 * Case does not count: "Shell" with "cURL" gives "shell/curl". Two targets that differ in case
 * alone would share a key, and the later one would win.
 */
const keyOf = ({ language, client }: SampleTarget): string =>
  `${language.toLowerCase()}/${client.toLowerCase()}`

const targetsByKey = new Map(
  listTargets().map((target) => [keyOf(target), targets[target.language]![target.client]!]),
)

/** A complete program that sends a request, or that of an operation of a document. */
export function generate(options: SampleOptions): string {
  if (typeof options !== 'object' || options === null) {
    throw new TypeError('generate() requires an options object')
  }
  const target = targetsByKey.get(keyOf(options))
  if (!target) throw new Error(`Unsupported generator: ${options.language}/${options.client}`)
  return target(requestOf(options)).join('\n')
}

function requestOf(options: SampleOptions): SnippetRequest {
  if (options.request) return options.request
  const { document, path, method } = options
  if (!document) throw new TypeError("generate() requires either a 'request' or a 'document' option")
  if (!path) throw new TypeError("generate() requires a 'path' option when using 'document'")
  if (!method) throw new TypeError("generate() requires a 'method' option when using 'document'")
  return normalize(options)
}
