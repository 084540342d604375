/*
 * Writes a Go program that sends the request with `net/http`. The body's kind shapes three things
 * that must agree: the statements that prepare the data, the reader handed to `http.NewRequest`,
 * and the import list. Go rejects unused imports as well as missing ones, so a package used in a
 * template has to be matched in `importsFor` under the same condition.
 */
import { code, spaced } from '../code'
import { quoteGo as q } from '../literals'
import { pathNote, pathNotes } from '../notes'
import { type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

export function newRequest(request: SnippetRequest): string[] {
  const timeoutMs = resolveTimeoutMs(request)
  const { method, url, headersBesideType, body } = outgoing(request, { emptyBody: true })
  const { reader, type } = written(body)
  // `Set` follows the `Add` lines and replaces any Content-Type already there. The body is copied
  // out before the status check, so an error answer is shown before `log.Fatal` ends the program.
  return code`
    package main

    // Run with: go run .
    import (
      ${importsFor(body, timeoutMs).map(q).sort()}
    )

    func main() {
      ${body.kind === 'multipart' && spaced(writeParts(body.parts))}
      ${body.kind === 'file' && spaced([...pathNotes(body).map((note) => `// ${note}`), ...readFile('contents', body.file.path)])}
      req, err := http.NewRequest(${q(method)}, ${q(url)}, ${reader})
      ${orExit}
      ${headersBesideType.map(([name, value]) => `req.Header.Add(${q(name)}, ${q(value)})`)}
      ${type !== undefined && [`req.Header.Set("Content-Type", ${type})`]}

      client := &http.Client{${timeoutMs > 0 ? `Timeout: ${durationOf(timeoutMs)}` : ''}}
      resp, err := client.Do(req)
      ${orExit}
      defer resp.Body.Close()

      if _, err := io.Copy(os.Stdout, resp.Body); err != nil {
        log.Fatal(err)
      }
      if resp.StatusCode >= 300 {
        log.Fatal("HTTP ", resp.Status)
      }
    }
  `
}

/**
 * 2000 gives `2 * time.Second`, 1500 gives `1500 * time.Millisecond`. The caller leaves the field
 * out for 0, which Go takes as no limit.
 */
const durationOf = (timeoutMs: number): string =>
  timeoutMs % 1000 === 0 ? `${timeoutMs / 1000} * time.Second` : `${timeoutMs} * time.Millisecond`

function importsFor(body: OutgoingBody, timeoutMs: number): string[] {
  const always = ['io', 'log', 'net/http', 'os', ...(timeoutMs > 0 ? ['time'] : [])]
  if (body.kind === 'text') return [...always, 'strings']
  if (body.kind === 'file') return [...always, 'bytes']
  if (body.kind !== 'multipart') return always
  // The condition mirrors `writePart`: only a part with a type or a file builds its own header and
  // needs these packages.
  const forHeaders = body.parts.some(({ type, file }) => type || file) ? ['mime', 'net/textproto'] : []
  return [...always, 'bytes', 'mime/multipart', ...forHeaders]
}

/**
 * Both fields hold Go source, not plain values. That is why a media type is quoted here while
 * `form.FormDataContentType()` isn't: the boundary is known only when the program runs.
 */
function written(body: OutgoingBody): { reader: string; type?: string } {
  switch (body.kind) {
    case 'none':
      return { reader: 'nil' }
    case 'empty':
      return { reader: 'http.NoBody' }
    case 'text':
      return { reader: `strings.NewReader(${q(body.text)})`, type: q(body.mediaType) }
    case 'file':
      return { reader: 'bytes.NewReader(contents)', type: q(body.mediaType) }
    case 'multipart':
      return { reader: '&body', type: 'form.FormDataContentType()' }
  }
}

const orExit = code`
  if err != nil {
    log.Fatal(err)
  }
`

/**
 * `:=` may reuse `err` as long as the other variable is new, so `name` has to be unique within
 * `main`.
 */
const readFile = (name: string, path: string): string[] => [
  `${name}, err := os.ReadFile(${q(path)})`,
  ...orExit,
]

/** What is written into memory can't fail. */
const writeParts = (parts: Part[]): string[] => code`
  var body bytes.Buffer
  form := multipart.NewWriter(&body)
  ${parts.flatMap(writePart)}
  form.Close()
`

function writePart(part: Part, index: number): string[] {
  const { name, text, type, file } = part
  if (!file && !type) return [`form.WriteField(${q(name)}, ${q(text)})`]
  const names = { name, ...(file && { filename: file.name }) }
  // `CreatePart` leaves the type open, whereas `CreateFormFile` would fix it to
  // `application/octet-stream`. `mime.FormatMediaType` quotes the names where needed.
  return code`
    ${pathNote(part).map((note) => `// ${note}`)}
    ${file && readFile(`file${index}`, file.path)}
    part${index}, _ := form.CreatePart(textproto.MIMEHeader{
      "Content-Disposition": {mime.FormatMediaType("form-data", map[string]string{
        ${Object.entries(names).map(([key, value]) => `${q(key)}: ${q(value)},`)}
      })},
      "Content-Type": {${q(file?.type ?? type!)}},
    })
    part${index}.Write(${file ? `file${index}` : `[]byte(${q(text)})`})
  `
}
