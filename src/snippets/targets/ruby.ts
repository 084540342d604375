import { code } from '../code'
import { quoteSingleBackslash as q } from '../literals'
import { pathNotes } from '../notes'
import { headerKey, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { resolveTimeoutMs } from '../timeout'

export function netHttp(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const seconds = timeoutMs === 0 ? 'nil' : timeoutMs / 1000
  const { method, url, headers, body } = outgoing(request)
  return code`
    # Requires Ruby 3.1 or later.
    # Uses only the Ruby standard library; no gem installation is required.
    # Repeated request-header values are preserved in their original order.
    ${pathNotes(body).map((note) => `# ${note}`)}

    require "net/http"
    require "uri"
    ${body.kind === 'multipart' && multipartEncoder}

    def main
      uri = URI.parse(${q(url)})

      unless %w[http https].include?(uri.scheme)
        raise ArgumentError, (
          "unsupported URL scheme: #{uri.scheme || 'missing'}"
        )
      end

      raise ArgumentError, "URL must include a host" unless uri.host

      request = Net::HTTPGenericRequest.new(
        ${q(method)},
        ${String(!['GET', 'HEAD'].includes(method))},
        ${String(method !== 'HEAD')},
        uri.request_uri.empty? ? '/' : uri.request_uri,
      )

      header_items = [
        ${headers.map(([name, value]) => `[${q(name)}, ${q(value)}],`)}
      ]

      ${hasDefault(headers) && ['header_items.each { |name, _value| request.delete(name) }']}
      header_items.each do |name, value|
        request.add_field(name, value)
      end
      ${body.kind === 'multipart' && ['', ...multipartBody(body.parts)]}
      ${body.kind === 'text' && ['', `request.body = ${q(body.text)}`]}
      ${body.kind === 'file' && ['', `request.body = File.binread(${q(body.file.path)})`]}

      http = Net::HTTP.new(uri.host, uri.port)
      http.use_ssl = uri.scheme == 'https'
      http.max_retries = 0
      http.open_timeout = ${seconds}
      http.read_timeout = ${seconds}
      http.write_timeout = ${seconds}

      response = http.start do |connection|
        ${timeoutMs === 0 ? printPieces : ['connection.request(request)']}
      end

      unless response.is_a?(Net::HTTPSuccess)
        raise RuntimeError, (
          "HTTP #{response.code} #{response.message}: #{response.body}"
        )
      end

      ${timeoutMs > 0 && ['puts response.body']}
    rescue URI::InvalidURIError,
           SocketError,
           SystemCallError,
           IOError,
           Timeout::Error,
           Net::HTTPBadResponse,
           Net::HTTPHeaderSyntaxError,
           Net::ProtocolError => error
      raise RuntimeError, "HTTP request failed: #{error.message}"
    end

    main if $PROGRAM_NAME == __FILE__
  `
}

/** An answer that may never end, while it arrives. */
const printPieces = code`
  connection.request(request) do |answer|
    if answer.is_a?(Net::HTTPSuccess)
      $stdout.sync = true
      answer.read_body { |piece| print piece }
    end
  end
`

/** Net::HTTP has values of its own for these, which ours would only join. */
const hasDefault = (headers: Pair[]): boolean =>
  headers.some(([name]) => ['accept', 'accept-encoding', 'user-agent', 'host'].includes(headerKey(name)))

const multipartEncoder = code`
  require "securerandom"
  require "stringio"

  def generate_boundary
    "----ruby-net-http-#{SecureRandom.hex(24)}"
  end

  def escape_disposition(value)
    value.gsub(/["\\]/) { |mark| "\\#{mark}" }.delete("\r\n")
  end

  def encode_multipart(entries, boundary)
    body = String.new(encoding: Encoding::BINARY)

    entries.each do |entry|
      disposition = "Content-Disposition: form-data; name=\"#{escape_disposition(entry[:name])}\""
      disposition += "; filename=\"#{escape_disposition(entry[:filename])}\"" if entry[:path]
      body << "--#{boundary}\r\n" << "#{disposition}\r\n".b
      body << "Content-Type: #{entry[:content_type]}\r\n".b if entry[:content_type]
      body << "\r\n"
      body << (
        if entry[:path]
          File.binread(entry[:path])
        else
          entry[:value].encode(Encoding::UTF_8, invalid: :replace, undef: :replace).b
        end
      )
      body << "\r\n"
    end

    body << "--#{boundary}--\r\n"
  end
`

const multipartBody = (parts: Part[]): string[] => code`
  multipart_entries = [
    ${parts.flatMap(
      ({ name, text, type, file }) => code`
        {
          name: ${q(name)},
          ${
            file
              ? [`path: ${q(file.path)},`, `filename: ${q(file.name)},`, `content_type: ${q(file.type)},`]
              : [`value: ${q(text)},`, ...(type ? [`content_type: ${q(type)},`] : [])]
          }
        },
      `,
    )}
  ]

  boundary = generate_boundary
  request.body = encode_multipart(
    multipart_entries,
    boundary,
  )
  request['Content-Type'] = (
    "multipart/form-data; boundary=#{boundary}"
  )
`
