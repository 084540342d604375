/*
 * Writes an F# program that sends the request through .NET's `HttpClient`, with synchronous calls
 * inside `main`. The content is set first, then the headers, because each header line checks
 * `request.Content` to see where it may go. One of two reading blocks follows, and both must
 * define `response` and `responseText` for the shared status check. The result of `main` is the
 * exit code: 0 for success, 1 for an error status or an exception.
 */
import { code, spaced } from '../code'
import { quoteDouble as q } from '../literals'
import { pathNote, pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { singleLineText } from '../text'
import { resolveTimeoutMs } from '../timeout'
import { hasParameters } from './csharp'

export function httpClient(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  // The `.0` makes the timeout a float literal, as `TimeSpan.FromMilliseconds` takes one: 1500
  // becomes `1500.0`. On a request with content, a header that the request's collection refuses,
  // such as `Expires`, is tried on the content's collection; only if both refuse it does the
  // program print a notice.
  return code`
    open System
    open System.IO
    open System.Net.Http
    open System.Net.Http.Headers
    open System.Text

    // Requires .NET 8 SDK or later.
    // Run with: dotnet run
    // Standard HTTP proxy environment variables are honored.
    [<EntryPoint>]
    let main _ =
        use client = new HttpClient()
        client.Timeout <- ${timeoutMs === 0 ? 'System.Threading.Timeout.InfiniteTimeSpan' : `TimeSpan.FromMilliseconds(${timeoutMs}.0)`}
        use request =
            new HttpRequestMessage(
                new HttpMethod(${q(method)}),
                ${q(url)})

        try
            ${spaced(setContent(body))}
            ${spaced(headersBesideType.flatMap(addHeader))}
            ${timeoutMs === 0 ? printPieces : readText}

            if not response.IsSuccessStatusCode then
                eprintfn
                    "HTTP %d %s: %s"
                    (int response.StatusCode)
                    response.ReasonPhrase
                    responseText
                1
            else
                printfn "%s" responseText
                0
        with ex ->
            eprintfn "Request failed: %s" ex.Message
            1
  `
}

/**
 * `Send` without an option returns only after the whole body is buffered, so `.Result` has no
 * network left to wait for and the client's timeout covers the body too. The streaming variant
 * sets an empty `responseText`, so the shared `printfn` then adds just a line break.
 */
const readText = code`
  use response = client.Send(request)
  let responseText = response.Content.ReadAsStringAsync().Result
`

/** An answer that may never end, while it arrives. */
const printPieces = code`
  use response = client.Send(request, HttpCompletionOption.ResponseHeadersRead)
  response.Content.CopyToAsync(Console.OpenStandardOutput()).Wait()
  let responseText = ""
`

function setContent(body: OutgoingBody): string[] {
  switch (body.kind) {
    case 'none':
      return []
    case 'empty':
      return ['request.Content <- new ByteArrayContent(Array.empty<byte>)']
    case 'text':
      return stringContent(body)
    case 'file':
      // The note about the path stands beside the statement that opens the file, as for the file
      // parts in `addPart`, not at the head of the program.
      return code`
        ${pathNotes(body).map((note) => `// ${note}`)}
        request.Content <- new StreamContent(File.OpenRead(${q(body.file.path)}))
        request.Content.Headers.ContentType <-
            MediaTypeHeaderValue.Parse(${q(body.mediaType)})
      `
    case 'multipart':
      return [
        'use multipart = new MultipartFormDataContent()',
        ...body.parts.flatMap(addPart),
        '',
        'request.Content <- multipart',
      ]
  }
}

/**
 * `application/json` fits into the constructor. `application/json; charset=utf-8` has to be parsed
 * and assigned afterwards, replacing the default type that the shorter constructor sets.
 */
const stringContent = ({ text, mediaType }: { text: string; mediaType: string }): string[] =>
  hasParameters(mediaType)
    ? code`
        request.Content <-
            new StringContent(
                ${q(text)},
                Encoding.UTF8)
        request.Content.Headers.ContentType <-
            MediaTypeHeaderValue.Parse(${q(mediaType)})
      `
    : code`
        request.Content <-
            new StringContent(
                ${q(text)},
                Encoding.UTF8,
                ${q(mediaType)})
      `

/**
 * The index makes each binding unique: a text part followed by a file gives `fieldContent0`, then
 * `fileStream1` and `fileContent1`.
 */
function addPart(part: Part, index: number): string[] {
  const { name, text, type, file } = part
  if (!file) {
    return code`
      use fieldContent${index} = new StringContent(${q(text)}${type ? `, Encoding.UTF8, ${q(type)}` : ''})
      multipart.Add(fieldContent${index}, ${q(name)})
    `
  }
  // `use` disposes of a stream at the end of the enclosing block, which also contains the sending,
  // so the file is still open when its content is read.
  return code`
    ${pathNote(part).map((note) => `// ${note}`)}
    use fileStream${index} = File.OpenRead(${q(file.path)})
    use fileContent${index} = new StreamContent(fileStream${index})
    fileContent${index}.Headers.ContentType <-
        MediaTypeHeaderValue.Parse(${q(file.type)})
    multipart.Add(
        fileContent${index},
        ${q(name)},
        ${q(file.name)})
  `
}

/** The message goes out as a format, in which "%" has a meaning. */
const addHeader = ([name, value]: Pair, index: number): string[] => code`
  let headerAdded${index} =
      if isNull request.Content then
          request.Headers.TryAddWithoutValidation(${q(name)}, ${q(value)})
      else
          request.Headers.TryAddWithoutValidation(${q(name)}, ${q(value)})
          || request.Content.Headers.TryAddWithoutValidation(${q(name)}, ${q(value)})
  if not headerAdded${index} then
      eprintfn ${q(`Ignored invalid header: ${singleLineText(name)}`.replaceAll('%', '%%'))}
`
