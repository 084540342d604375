import { code, spaced } from '../code'
import { quoteDouble as q } from '../literals'
import { pathNote } from '../notes'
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
  if (body.kind !== 'multipart') return always
  const forFiles = body.parts.some(({ file }) => file) ? ['mime', 'net/textproto'] : []
  return [...always, 'bytes', 'mime/multipart', ...forFiles]
}

function written(body: OutgoingBody): { reader: string; type?: string } {
  switch (body.kind) {
    case 'none':
      return { reader: 'nil' }
    case 'empty':
      return { reader: 'http.NoBody' }
    case 'text':
      return { reader: `strings.NewReader(${q(body.text)})`, type: q(body.mediaType) }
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

const writeParts = (parts: Part[]): string[] => code`
  var bodyBuffer bytes.Buffer
  multipartWriter := multipart.NewWriter(&bodyBuffer)
  ${parts.flatMap(writePart)}
  ${orExit('close multipart writer', 'multipartWriter.Close()')}
`

function writePart(part: Part, index: number): string[] {
  const { name, text, file } = part
  if (!file)
    return orExit(`write multipart field ${name}`, `multipartWriter.WriteField(${q(name)}, ${q(text)})`)
  const upload = `uploadFile${index}`
  const closing = [`_ = ${upload}.Close()`]
  return code`
    ${pathNote(part).map((note) => `// ${note}`)}
    ${upload}, err := os.Open(${q(file.path)})
    ${orExit(`open multipart file ${name}`)}
    fileHeader${index} := make(textproto.MIMEHeader)
    fileHeader${index}.Set("Content-Disposition", mime.FormatMediaType("form-data", map[string]string{
      "name": ${q(name)},
      "filename": ${q(file.name)},
    }))
    fileHeader${index}.Set("Content-Type", ${q(file.type)})
    filePart${index}, err := multipartWriter.CreatePart(fileHeader${index})
    ${orExit(`create multipart file part ${name}`, '', closing)}
    _, err = io.Copy(filePart${index}, ${upload})
    ${orExit(`copy multipart file ${name}`, '', closing)}
    ${orExit(`close multipart file ${name}`, `${upload}.Close()`)}
  `
}
