/*
 * Writes a Clojure script that sends the request through clj-http. Everything goes into one option
 * map, built from the pieces of `outgoing`, and the script then prints the body of the answer. An
 * answer that should show as it arrives is requested as a stream and copied to the output; the
 * request option and the printing line depend on the same flag and must change together.
 */
import { code } from '../code'
import { quoteDouble as q } from '../literals'
import { pathNotes } from '../notes'
import { groupHeaders, type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { printsAsItArrives, resolveTimeoutMs } from '../timeout'

export function cljHttp(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const isStream = printsAsItArrives(request)
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const headers = headerEntries([...headersBesideType, ...typeOf(body)])
  // `GET` becomes the literal `:get`. `M-SEARCH` fails the pattern and becomes `(keyword
  // "m-search")`, a form that also takes characters a literal keyword can't hold.
  return code`
    ;; Requires clj-http 3.13.
    ${pathNotes(body).map((note) => `;; ${note}`)}
    (require '[clj-http.client :as client])

    (def response
      (client/request
        {:method ${/^[A-Z]+$/.test(method) ? `:${method.toLowerCase()}` : `(keyword ${q(method.toLowerCase())})`}
         :url ${q(url)}
         ${headers.length > 0 && [':headers {', ...headers.map((entry) => `  ${entry}`), '}']}
         ${bodyEntries(body)}
         ${isStream && [':as :stream']}
         :socket-timeout ${timeoutMs}}))

    ${isStream ? '(clojure.java.io/copy (:body response) System/out)' : '(println (:body response))'}
  `
}

function typeOf(body: OutgoingBody): Pair[] {
  if ('mediaType' in body) return [['Content-Type', body.mediaType]]
  return body.kind === 'empty' ? [['Content-Type', 'application/octet-stream']] : []
}

/** A map refuses a name that comes twice: its values share one entry. */
const headerEntries = (headers: Pair[]): string[] =>
  groupHeaders(headers).map(
    ({ name, values }) => `${q(name)} ${values.length > 1 ? `[${values.map(q).join(' ')}]` : q(values[0]!)}`,
  )

function bodyEntries(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return [':body ""']
    case 'text':
      return [`:body ${q(body.text)}`]
    case 'file':
      return [`:body (java.io.File. ${q(body.file.path)})`]
    case 'multipart':
      return [':multipart [', ...body.parts.map(partEntry), ']']
  }
}

/**
 * With a file, `:name` carries the file name and the field name moves to `:part-name`; a text part
 * keeps its field name in `:name`.
 */
const partEntry = ({ name, text, type, file }: Part): string =>
  file
    ? `  {:name ${q(file.name)} :part-name ${q(name)} :mime-type ${q(file.type)} :content (java.io.File. ${q(file.path)})}`
    : `  {:name ${q(name)} ${type ? `:mime-type ${q(type)} ` : ''}:content ${q(text)} :encoding "UTF-8"}`
