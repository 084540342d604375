import { code } from '../code'
import { quoteDoubleBraces as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part, typedHeaderGroups } from '../outgoing'
import type { SnippetRequest } from '../request'
import { encodeBars } from '../text'
import { resolveTimeoutMs } from '../timeout'

export function nsurlsession(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const seconds = timeoutMs === 0 ? 'Double.greatestFiniteMagnitude' : timeoutMs / 1000
  const { method, url, headers, body } = outgoing(request)
  return code`
    // Requires Swift 5.7+ on macOS 12+ or Linux with FoundationNetworking.
    // Compile on macOS: swiftc -parse-as-library main.swift -o request
    // Compile on Linux: swiftc -parse-as-library main.swift -o request
    // URLSession cannot preserve duplicate request headers reliably;
    // duplicate names are safely combined with commas.
    ${pathNotes(body).map((note) => `// ${note}`)}

    import Foundation
    #if canImport(FoundationNetworking)
    import FoundationNetworking
    #endif

    enum RequestError: Error, CustomStringConvertible {
        case invalidURL(String)
        case utf8Encoding
        case invalidResponse
        case httpStatus(Int, String)

        var description: String {
            switch self {
            case .invalidURL(let value):
                return "Invalid URL: \(value)"
            case .utf8Encoding:
                return "Failed to encode request data as UTF-8"
            case .invalidResponse:
                return "The server returned a non-HTTP response"
            case .httpStatus(let status, let body):
                return "HTTP status \(status): \(body)"
            }
        }
    }
    ${body.kind === 'multipart' && multipartFunctions}

    @main
    struct Main {
        static func main() async {
            do {
                try await run()
            } catch {
                FileHandle.standardError.write(
                    Data("Request failed: \(error)\n".utf8)
                )
                Foundation.exit(EXIT_FAILURE)
            }
        }

        static func run() async throws {
            let urlString = ${q(encodeBars(url))}
            guard let url = URL(string: urlString) else {
                throw RequestError.invalidURL(urlString)
            }

            var urlRequest = URLRequest(url: url)
            urlRequest.httpMethod = ${q(method)}
            urlRequest.timeoutInterval = ${seconds}
            ${typedHeaderGroups(headers, body).map(({ name, values }) => `urlRequest.setValue(${q(values.join(', '))}, forHTTPHeaderField: ${q(name)})`)}
            ${setBody(body)}

            let configuration = URLSessionConfiguration.ephemeral
            configuration.timeoutIntervalForRequest = ${seconds}
            configuration.timeoutIntervalForResource = ${seconds}
            let session = URLSession(configuration: configuration)
            defer {
                session.invalidateAndCancel()
            }

            let (data, response) = try await session.data(for: urlRequest)
            guard let httpResponse = response as? HTTPURLResponse else {
                throw RequestError.invalidResponse
            }

            let responseBody = String(decoding: data, as: UTF8.self)
            guard (200...299).contains(httpResponse.statusCode) else {
                throw RequestError.httpStatus(
                    httpResponse.statusCode,
                    responseBody
                )
            }

            print(responseBody)
        }
    }
  `
}

const multipartFunctions = code`

  func quotedMultipartValue(_ value: String) -> String {
      value
          .replacingOccurrences(of: "\r", with: " ")
          .replacingOccurrences(of: "\n", with: " ")
          .replacingOccurrences(of: "\\", with: "\\\\")
          .replacingOccurrences(of: "\"", with: "\\\"")
  }

  func safeMediaType(_ value: String) -> String {
      let cleaned = value
          .replacingOccurrences(of: "\r", with: "")
          .replacingOccurrences(of: "\n", with: "")
          .trimmingCharacters(in: .whitespacesAndNewlines)
      return cleaned.isEmpty ? "application/octet-stream" : cleaned
  }
`

function setBody(body: OutgoingBody): string[] {
  if (body.kind === 'text') {
    return code`
      guard let requestBody = ${q(body.text)}.data(using: .utf8) else {
          throw RequestError.utf8Encoding
      }
      urlRequest.httpBody = requestBody
    `
  }
  if (body.kind === 'file') {
    return [`urlRequest.httpBody = try Data(contentsOf: URL(fileURLWithPath: ${q(body.file.path)}))`]
  }
  if (body.kind !== 'multipart') return []
  return code`
    let boundary = "Boundary-\(UUID().uuidString)"
    var bodyData = Data()

    func appendUtf8(_ value: String, to data: inout Data) throws {
        guard let encoded = value.data(using: .utf8) else {
            throw RequestError.utf8Encoding
        }
        data.append(encoded)
    }

    ${body.parts.flatMap(appendPart)}
    try appendUtf8("--\(boundary)--\r\n", to: &bodyData)
    urlRequest.httpBody = bodyData
    urlRequest.setValue(
        "multipart/form-data; boundary=\(boundary)",
        forHTTPHeaderField: "Content-Type"
    )
  `
}

const appendPart = ({ name, text, type, file }: Part, index: number): string[] =>
  file
    ? code`
        try appendUtf8("--\(boundary)\r\n", to: &bodyData)
        try appendUtf8("Content-Disposition: form-data; name=\"\(quotedMultipartValue(${q(name)}))\"; filename=\"\(quotedMultipartValue(${q(file.name)}))\"\r\n", to: &bodyData)
        try appendUtf8("Content-Type: \(safeMediaType(${q(file.type)}))\r\n\r\n", to: &bodyData)
        let fileURL${index} = URL(fileURLWithPath: ${q(file.path)})
        bodyData.append(try Data(contentsOf: fileURL${index}, options: [.mappedIfSafe]))
        try appendUtf8("\r\n", to: &bodyData)

      `
    : code`
        try appendUtf8("--\(boundary)\r\n", to: &bodyData)
        try appendUtf8("Content-Disposition: form-data; name=\"\(quotedMultipartValue(${q(name)}))\"\r\n${type ? `Content-Type: \\(safeMediaType(${q(type)}))\\r\\n` : ''}\r\n", to: &bodyData)
        try appendUtf8(${q(text)}, to: &bodyData)
        try appendUtf8("\r\n", to: &bodyData)

      `
