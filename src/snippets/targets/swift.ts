/*
 * Writes a Swift script that sends the request with URLSession. Whether the answer is printed as
 * it arrives decides both the platforms named at the top and the block that reads it. Either block
 * declares response, which the status check below it needs. The body is set after the headers, so
 * that a multipart Content-Type with the boundary replaces an earlier one.
 */
import { code } from '../code'
import { quoteSwift as q } from '../literals'
import { pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part, typedHeaderGroups } from '../outgoing'
import { partHeaders } from '../part-headers'
import type { SnippetRequest } from '../request'
import { encodeBars } from '../text'
import { printsAsItArrives, resolveTimeoutMs } from '../timeout'

export function nsurlsession(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const isStream = printsAsItArrives(request)
  const { method, url, headers, body } = outgoing(request)
  // setValue overwrites, so the values of one header are joined first: a and b go out as "a, b".
  // URL(string:) can return nil, which the forced unwrap would turn into a crash, so the address
  // passes through encodeBars before it.
  return code`
    // Requires Swift 5.7+ on macOS 12+${isStream ? '' : ' or Linux'}. Run with: swift main.swift
    ${pathNotes(body).map((note) => `// ${note}`)}

    import Foundation
    #if canImport(FoundationNetworking)
    import FoundationNetworking
    #endif

    var request = URLRequest(url: URL(string: ${q(encodeBars(url))})!)
    request.httpMethod = ${q(method)}
    request.timeoutInterval = ${timeoutMs === 0 ? '.greatestFiniteMagnitude' : timeoutMs / 1000}
    ${typedHeaderGroups(headers, body).map(({ name, values }) => `request.setValue(${q(values.join(', '))}, forHTTPHeaderField: ${q(name)})`)}
    ${setBody(body)}

    ${isStream ? printLines : printText}
    let status = (response as! HTTPURLResponse).statusCode
    if status >= 300 {
        fatalError("HTTP \(status)")
    }
  `
}

/**
 * Waits for the whole answer; bytes that are not valid UTF-8 become replacement characters instead
 * of an error.
 */
const printText = code`
  let (data, response) = try await URLSession.shared.data(for: request)
  print(String(decoding: data, as: UTF8.self))
`

/** An answer that may never end, while it arrives. */
const printLines = code`
  let (bytes, response) = try await URLSession.shared.bytes(for: request)
  for try await line in bytes.lines {
      print(line)
  }
`

function setBody(body: OutgoingBody): string[] {
  if (body.kind === 'text') return [`request.httpBody = Data(${q(body.text)}.utf8)`]
  if (body.kind === 'file') {
    return [`request.httpBody = try Data(contentsOf: URL(fileURLWithPath: ${q(body.file.path)}))`]
  }
  if (body.kind !== 'multipart') return []
  return code`

    let boundary = UUID().uuidString
    var form = Data()
    ${body.parts.flatMap(appendPart)}
    form.append(Data("--\(boundary)--\r\n".utf8))
    request.httpBody = form
    request.setValue("multipart/form-data; boundary=\(boundary)", forHTTPHeaderField: "Content-Type")
  `
}

/**
 * Each header ends its line, and the last adds the empty line that separates headers from content,
 * so partHeaders must give at least one. These line ends are real characters that quoteSwift
 * receives, not escapes already written for Swift.
 */
const appendPart = (part: Part): string[] => code`
  form.append(Data("--\(boundary)\r\n".utf8))
  ${partHeaders(part).map((header, at, all) => `form.append(Data(${q(`${header}\r\n${at === all.length - 1 ? '\r\n' : ''}`)}.utf8))`)}
  form.append(${part.file ? `try Data(contentsOf: URL(fileURLWithPath: ${q(part.file.path)}))` : `Data(${q(part.text)}.utf8)`})
  form.append(Data("\r\n".utf8))
`
