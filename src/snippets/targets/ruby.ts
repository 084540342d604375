/*
 * Writes a Ruby script that sends the request with Net::HTTP. Headers are set before the body,
 * because a multipart body then replaces Content-Type with one that carries its own boundary. The
 * script prints the answer piece by piece and checks the status afterwards, so the text of an
 * error is shown before it aborts.
 */
import { code } from '../code'
import { quoteSingleBackslash as q } from '../literals'
import { pathNotes } from '../notes'
import { headerKey, type OutgoingBody, outgoing, type Part } from '../outgoing'
import { partHeaders } from '../part-headers'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { resolveTimeoutMs } from '../timeout'

export function netHttp(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headers, body } = outgoing(request)
  // An answer to HEAD has no body: the flag tells Net::HTTP so and also drops the line that would
  // read it.
  const hasAnswer = method !== 'HEAD'
  return code`
    # Requires Ruby 3.1 or later.
    ${pathNotes(body).map((note) => `# ${note}`)}

    require 'net/http'
    ${body.kind === 'multipart' && ["require 'securerandom'"]}

    uri = URI(${q(url)})
    request = Net::HTTPGenericRequest.new(${q(method)}, ${String(!['GET', 'HEAD'].includes(method))}, ${String(hasAnswer)}, uri)
    ${writeHeaders(headers)}
    ${setBody(body)}

    Net::HTTP.start(uri.host, uri.port, use_ssl: uri.scheme == 'https', read_timeout: ${timeoutMs === 0 ? 'nil' : timeoutMs / 1000}) do |http|
      http.request(request) do |response|
        ${hasAnswer && ['response.read_body { |piece| $stdout.write(piece); $stdout.flush }']}
        abort "HTTP #{response.code} #{response.message}" unless response.is_a?(Net::HTTPSuccess)
      end
    end
  `
}

/** The first of a name takes the place of what Net::HTTP sends by itself. */
function writeHeaders(headers: Pair[]): string[] {
  const names = headers.map(([name]) => headerKey(name))
  // With X-A given twice, the first is at its own index and is assigned; the second finds index 0
  // instead of 1 and is added beside it.
  return headers.map(([name, value], at) =>
    names.indexOf(names[at]!) === at
      ? `request[${q(name)}] = ${q(value)}`
      : `request.add_field(${q(name)}, ${q(value)})`,
  )
}

function setBody(body: OutgoingBody): string[] {
  if (body.kind === 'text') return [`request.body = ${q(body.text)}`]
  if (body.kind === 'file') return [`request.body = File.binread(${q(body.file.path)})`]
  if (body.kind !== 'multipart') return []
  return code`

    boundary = SecureRandom.hex
    form = String.new
    ${body.parts.flatMap(appendPart)}
    form << "--#{boundary}--\r\n"
    request.body = form
    request['Content-Type'] = "multipart/form-data; boundary=#{boundary}"
  `
}

/**
 * Texts are made binary with .b, since Ruby refuses to join non-ASCII UTF-8 to the non-ASCII bytes
 * of a file. The header template is an ordinary string, so its doubled backslashes leave \r\n for
 * Ruby to read.
 */
const appendPart = (part: Part): string[] => code`
  form << "--#{boundary}\r\n"
  ${partHeaders(part).map((header) => `form << ${q(header)}.b << "\\r\\n"`)}
  form << "\r\n" << ${part.file ? `File.binread(${q(part.file.path)})` : `${q(part.text)}.b`} << "\r\n"
`
