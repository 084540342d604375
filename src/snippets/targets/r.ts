/*
 * Turns a request into the lines of an R script for httr2. The method, address, headers and body
 * are settled by outgoing first, then written as steps that each reassign req, so performing it
 * has to come last. The kind of the body decides both the notes at the top and the req_body helper
 * that sends it.
 */
import { code } from '../code'
import { quoteUnicodeBraces as q, quoteRName } from '../literals'
import { pathNotes } from '../notes'
import { headerContentType, isFormBody, isJsonBody, type OutgoingBody, outgoing } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

export function httr2(request: SnippetRequest): string[] {
  // httr2 counts in seconds, so 2500 becomes 2.5; for 0 the req_timeout step is left out and no
  // limit is set.
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headers, body } = outgoing(request, { anyMethod: true })
  // resp_body_string raises an error on an empty body, so the script tests the length first, as
  // after a 204.
  return code`
    ${missingPaths(body)}
    library(httr2)

    req <- request(${q(url)}) |>
      req_method(${q(method)})
    ${timeoutMs > 0 && ['', `req <- req |> req_timeout(${timeoutMs / 1000})`]}
    ${
      headers.length > 0 && [
        '',
        ...call(
          'req_headers',
          headers.map(([name, value]) => `${quoteRName(name)} = ${q(value)}`),
        ),
      ]
    }
    ${bodyLines(request, body)}

    response <- req |> req_perform()
    if (length(response$body) > 0) {
      resp_body_string(response)
    }
  `
}

const call = (name: string, args: string[]): string[] => [
  `req <- req |> ${name}(`,
  ...args.map((arg, index) => `  ${arg}${index < args.length - 1 ? ',' : ''}`),
  ')',
]

function missingPaths(body: OutgoingBody): string[] {
  if (body.kind !== 'multipart') return pathNotes(body).map((note) => `# ${note}`)
  return body.parts.flatMap(({ name, file }) =>
    file?.isPathMissing
      ? [`# TODO: replace ${q(file.path)} with the real local file path for ${q(name)}`]
      : [],
  )
}

function bodyLines(request: SnippetRequest, body: OutgoingBody): string[] {
  if (body.kind === 'multipart') {
    // A file decides the value before a type does; only a text with a type of its own needs
    // form_data.
    const fields = body.parts.map(({ name, text, type, file }) => {
      const typed = type ? `curl::form_data(${q(text)}, type = ${q(type)})` : q(text)
      const value = file ? `curl::form_file(${q(file.path)}, type = ${q(file.type)})` : typed
      return `${quoteRName(name)} = ${value}`
    })
    return fields.length > 0 ? ['', ...call('req_body_multipart', fields)] : ['']
  }
  if (body.kind === 'file') {
    return ['', ...call('req_body_file', [q(body.file.path), `type = ${q(body.mediaType)}`])]
  }
  if (body.kind !== 'text') return []
  // A Content-Type header wins; the type guessed from the body only fills its absence.
  const type = `type = ${q(headerContentType(request) ?? usualType(request))}`
  return isJsonBody(request)
    ? ['', `json_body <- ${q(body.text)}`, ...call('req_body_raw', ['json_body', type])]
    : ['', ...call('req_body_raw', [q(body.text), type])]
}

function usualType(request: SnippetRequest): string {
  if (isJsonBody(request)) return 'application/json'
  return isFormBody(request) ? 'application/x-www-form-urlencoded' : 'application/octet-stream'
}
