import { code, spaced } from '../code'
import { quoteDouble as q } from '../literals'
import { pathNote, pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

export function newRequest(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const duration = request.timeoutMs === undefined ? '30 * time.Second' : `${timeoutMs} * time.Millisecond`
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const { reader, type } = written(body)
  return code`
    package main

    // Requires Go 1.22 or later.
    // Run with: go run .
    // Standard HTTP proxy environment variables are honored.
    import (
      ${importsFor(body).map(q).sort()}
    )

    func main() {
      ${timeoutMs === 0 ? ['ctx, cancel := context.WithCancel(context.Background())'] : withTimeout(duration)}
      defer cancel()

      ${body.kind === 'multipart' && spaced(writeParts(body.parts))}
      ${body.kind === 'file' && spaced(readFile(body))}
      req, err := http.NewRequestWithContext(
        ctx,
        ${q(method)},
        ${q(url)},
        ${reader},
      )
      ${orExit('create request')}
      ${headersBesideType.map(([name, value]) => `req.Header.Add(${q(name)}, ${q(value)})`)}
      ${type !== undefined && [`req.Header.Set("Content-Type", ${type})`]}

      client := &http.Client{
        Timeout: ${duration},
      }
      resp, err := client.Do(req)
      ${orExit('perform request')}

      ${timeoutMs === 0 && copyBody}
      responseBody, err := io.ReadAll(resp.Body)
      ${orExit('read response body')}
      ${orExit('close response body', 'resp.Body.Close()')}

      if resp.StatusCode < http.StatusOK ||
        resp.StatusCode >= http.StatusMultipleChoices {
        fmt.Fprintf(os.Stderr, "HTTP %s: %s", resp.Status, responseBody)
        os.Exit(1)
      }

      fmt.Println(string(responseBody))
    }
  `
}

const withTimeout = (duration: string): string[] => code`
  ctx, cancel := context.WithTimeout(
    context.Background(),
    ${duration},
  )
`

function importsFor(body: OutgoingBody): string[] {
  const always = ['context', 'fmt', 'io', 'net/http', 'os', 'time']
  if (body.kind === 'text') return [...always, 'strings']
  if (body.kind === 'file') return [...always, 'bytes']
  if (body.kind !== 'multipart') return always
  const forHeaders = body.parts.some(({ type, file }) => type || file) ? ['mime', 'net/textproto'] : []
  return [...always, 'bytes', 'mime/multipart', ...forHeaders]
}

function written(body: OutgoingBody): { reader: string; type?: string } {
  switch (body.kind) {
    case 'none':
      return { reader: 'nil' }
    case 'empty':
      return { reader: 'http.NoBody' }
    case 'text':
      return { reader: `strings.NewReader(${q(body.text)})`, type: q(body.mediaType) }
    case 'file':
      return { reader: 'bytes.NewReader(requestBody)', type: q(body.mediaType) }
    case 'multipart':
      return { reader: '&bodyBuffer', type: 'multipartWriter.FormDataContentType()' }
  }
}

/** Ends the program with a message when the call, or else the one before, has failed. */
const orExit = (action: string, call = '', tidyUp: string[] = []): string[] => code`
  if ${call && `err := ${call}; `}err != nil {
    ${tidyUp}
    fmt.Fprintf(os.Stderr, ${q(`${action.replaceAll('%', '%%')}: %v\n`)}, err)
    os.Exit(1)
  }
`

const readFile = (body: Extract<OutgoingBody, { kind: 'file' }>): string[] => code`
  ${pathNotes(body).map((note) => `// ${note}`)}
  requestBody, err := os.ReadFile(${q(body.file.path)})
  ${orExit('read request body file')}
`

/** Prints an answer that may never end. */
const copyBody = code`
  if resp.StatusCode < http.StatusMultipleChoices {
    _, err = io.Copy(os.Stdout, resp.Body)
    ${orExit('read response body')}
    return
  }

`

const writeParts = (parts: Part[]): string[] => code`
  var bodyBuffer bytes.Buffer
  multipartWriter := multipart.NewWriter(&bodyBuffer)
  ${parts.flatMap(writePart)}
  ${orExit('close multipart writer', 'multipartWriter.Close()')}
`

function writePart(part: Part, index: number): string[] {
  const { name, text, type, file } = part
  if (!file && type) {
    return code`
      ${partHeader(index, { name }, type)}
      fieldPart${index}, err := multipartWriter.CreatePart(fileHeader${index})
      ${orExit(`create multipart field ${name}`)}
      _, err = io.WriteString(fieldPart${index}, ${q(text)})
      ${orExit(`write multipart field ${name}`)}
    `
  }
  if (!file)
    return orExit(`write multipart field ${name}`, `multipartWriter.WriteField(${q(name)}, ${q(text)})`)
  const upload = `uploadFile${index}`
  const closing = [`_ = ${upload}.Close()`]
  return code`
    ${pathNote(part).map((note) => `// ${note}`)}
    ${upload}, err := os.Open(${q(file.path)})
    ${orExit(`open multipart file ${name}`)}
    ${partHeader(index, { name, filename: file.name }, file.type)}
    filePart${index}, err := multipartWriter.CreatePart(fileHeader${index})
    ${orExit(`create multipart file part ${name}`, '', closing)}
    _, err = io.Copy(filePart${index}, ${upload})
    ${orExit(`copy multipart file ${name}`, '', closing)}
    ${orExit(`close multipart file ${name}`, `${upload}.Close()`)}
  `
}

const partHeader = (index: number, names: Record<string, string>, type: string): string[] => code`
  fileHeader${index} := make(textproto.MIMEHeader)
  fileHeader${index}.Set("Content-Disposition", mime.FormatMediaType("form-data", map[string]string{
    ${Object.entries(names).map(([key, name]) => `${q(key)}: ${q(name)},`)}
  }))
  fileHeader${index}.Set("Content-Type", ${q(type)})
`
