import { quoteShell } from '../literals'
import { pathNotes } from '../notes'
import {
  curlHeader,
  fieldsOf,
  headerKey,
  isFormBody,
  normalizeMethod,
  type OutgoingBody,
  outgoing,
  type Part,
  requestContentType,
} from '../outgoing'
import type { SnippetRequest } from '../request'
import type { Pair } from '../serialize-parameter'
import { valueToText } from '../text'
import { printsAsItArrives, resolveTimeoutMs } from '../timeout'

const comments = (...lines: string[]): string[] => lines.map((line) => `# ${line}`)

/** One command over several lines. */
const command = (...words: string[]): string => words.join(' \\\n')

/** Arguments that a command would take for its options: a document could make it write files or run programs. */
const noOptions = (words: string[]): string[] =>
  words.some((word) => word.startsWith("'-")) ? ['--', ...words] : words

export function curl(request: SnippetRequest): string[] {
  const seconds = resolveTimeoutMs(request) / 1000
  const isHead = normalizeMethod(request.method) === 'HEAD'
  // Search servers take their question with GET.
  const { method, url, headers, body } = outgoing(request, { anyMethod: !isHead })
  const mediaType = requestContentType(request)
  const isTyped = headers.some(([name]) => headerKey(name) === 'content-type')
  // Who has a name and a password need not know how they are encoded.
  const openBasic = headers.find(isBasicHeader)?.[1].slice('Basic '.length)
  const added: Pair[] = 'mediaType' in body && mediaType && !isTyped ? [['Content-Type', mediaType]] : []
  return [
    ...comments(
      'Requires curl 7.76.0+.',
      'Install: https://curl.se/download.html',
      'Repeated headers and multipart fields are emitted separately.',
      '--connect-timeout limits connection setup; --max-time limits the whole transfer.',
      ...pathNotes(body),
    ),
    command(
      `curl --fail-with-body --show-error --silent${seconds === 0 ? ' --no-buffer' : ''}`,
      `  --connect-timeout ${seconds}`,
      `  --max-time ${seconds}`,
      // As a mere name, HEAD would have curl wait for the body that never comes.
      method === 'HEAD' ? '  --head' : `  --request ${quoteShell(method)}`,
      // Else curl takes brackets and braces for a pattern of several addresses.
      ...(/[[\]{}]/.test(url) ? ['  --globoff'] : []),
      // And takes ".." out of a path.
      ...(/\/(?:\.|%2e){1,2}(?:[/?#]|$)/i.test(url) ? ['  --path-as-is'] : []),
      `  --url ${quoteShell(url)}`,
      ...(openBasic
        ? [`  --user ${quoteShell(openBasic.includes(':') ? openBasic : '{{name}}:{{password}}')}`]
        : []),
      ...[...headers, ...added]
        .filter((header) => !isBasicHeader(header))
        .map((header) => `  --header ${quoteShell(curlHeader(header))}`),
      ...(body.kind === 'multipart' ? body.parts.map(curlField) : []),
      ...(body.kind === 'text' ? [`  ${curlData(body.text)} ${quoteShell(body.text)}`] : []),
      ...(body.kind === 'file' ? [`  --data-binary ${quoteShell(`@${body.file.path}`)}`] : []),
    ),
  ]
}

/** A placeholder for what HTTP wants of a name and a password. */
const isBasicHeader = ([name, value]: Pair): boolean =>
  headerKey(name) === 'authorization' && /^Basic \{\{.*\}\}$/i.test(value)

/** With "--data-binary", a text that begins with "@" names a file to send. */
const curlData = (text: string): string => (text.startsWith('@') ? '--data-raw' : '--data-binary')

function curlField({ name, text, type, file, headers = [] }: Part): string {
  const more = headers.map((header) => `;headers=${curlQuoted(curlHeader(header))}`).join('')
  // What follows would be the field's value, which may name a file to read.
  if (name.includes('='))
    throw new Error('cURL cannot send a form field with "=" in its name; use HTTPie instead')
  if (!file && (type || more)) {
    const media = type ? `;type=${curlMediaType(type)}` : ''
    return `  --form ${quoteShell(`${name}=${curlQuoted(text)}${media}${more}`)}`
  }
  if (!file) return `  --form-string ${quoteShell(`${name}=${text}`)}`
  const [path, fileName] = [file.path, file.name].map(curlFormValue)
  return `  --form ${quoteShell(`${name}=@${path};filename=${fileName};type=${curlMediaType(file.type)}${more}`)}`
}

/** Any other parameter is a word to curl, and some of its words read files. */
const curlMediaType = (type: string): string => /^[^;,]*(; *charset=[\w-]+)?/i.exec(type)![0]

/** Marks that end a value in a form field stand in quotes. */
const curlFormValue = (text: string): string => (/[;,"\\]/.test(text) ? curlQuoted(text) : text)

/** Not even an "@" at its beginning has a meaning there. */
const curlQuoted = (text: string): string => `"${text.replace(/["\\]/g, '\\$&')}"`

export function httpie(request: SnippetRequest): string[] {
  const seconds = resolveTimeoutMs(request) / 1000
  const { method, url, headers, headersBesideType, body } = outgoing(request)
  const fields = httpieFields(request, body)
  const words = [
    'http',
    '--check-status',
    `--timeout=${seconds}`,
    ...(printsAsItArrives(request) ? ['--stream'] : []),
    ...(fields ? [httpieForm(body)] : []),
    ...noOptions([
      quoteShell(method),
      quoteShell(url),
      ...(fields ? headersBesideType : headers).map(([name, value]) =>
        httpieItem(name, value ? ':' : ';', value),
      ),
      ...(fields ?? []),
      ...(body.kind === 'file' ? [httpieItem('', '@', body.file.path)] : []),
    ]),
  ]
  return [
    ...comments(
      'Requires HTTPie 3.2+.',
      "Install: python3 -m pip install 'httpie>=3.2,<4'",
      'HTTPie preserves repeated header arguments and repeated form fields.',
      '--timeout limits connection and socket inactivity, not total transfer time; 0 disables it.',
      ...pathNotes(body),
    ),
    body.kind === 'text' && !fields
      ? `printf '%s' ${quoteShell(body.text)} | ${words.join(' ')}`
      : command(words[0]!, ...words.slice(1).map((word) => `  ${word}`)),
  ]
}

/** As a mere form, fields without a file would not go out as multipart. */
const httpieForm = (body: OutgoingBody): string =>
  body.kind === 'multipart' && !body.parts.some(({ file }) => file) ? '--multipart' : '--form'

function httpieFields(request: SnippetRequest, body: OutgoingBody): string[] | undefined {
  if (body.kind === 'multipart') {
    return body.parts.map(({ name, text, type, file }) => {
      // The name of a file is always that of its path.
      if (file) return httpieItem(name, '@', `${file.path};type=${file.type}`)
      if (type)
        throw new Error('HTTPie cannot send a form field with a media type of its own; use cURL instead')
      return httpieItem(name, '=', text)
    })
  }
  if (body.kind !== 'text' || !request.body || !isFormBody(request)) return undefined
  return fieldsOf(request.body).map(([name, value]) => httpieItem(name, '=', valueToText(value)))
}

/** HTTPie would read a file for a value that begins with "@", and split a name at its own marks. */
function httpieItem(name: string, separator: string, value: string): string {
  // It has no way to write a backslash there: the name would end elsewhere, with a file to read behind it.
  if (/\\[:;=@]/.test(name + separator + value)) {
    throw new Error(
      'HTTPie cannot send a backslash before one of its marks :;=@ in a field or header; use cURL instead',
    )
  }
  return quoteShell(name.replace(/[:;=@]/g, '\\$&') + separator + value.replace(/^[:;=@]/, '\\$&'))
}

export function wget(request: SnippetRequest): string[] {
  const seconds = resolveTimeoutMs(request) / 1000
  const { method, url, headers, body } = outgoing(request)
  if (body.kind === 'multipart') {
    throw new Error(
      'GNU Wget cannot safely construct multipart/form-data requests; use curl or HTTPie instead',
    )
  }
  return [
    ...comments(
      'Requires GNU Wget 1.20+.',
      'Install (Debian/Ubuntu): sudo apt-get install wget',
      '--timeout applies separately to DNS, connection, and read operations; 0 disables it.',
      'GNU Wget does not provide a strict total-transfer timeout.',
      '--tries=1 disables retries after the initial request.',
      'Response bodies, including HTTP error bodies, are written to standard output.',
      'GNU Wget reports HTTP failures through its process exit status.',
      'Repeated request headers are emitted as separate --header options.',
      ...pathNotes(body),
    ),
    command(
      'wget',
      `  --method=${quoteShell(method)}`,
      `  --timeout=${seconds}`,
      '  --tries=1',
      '  --server-response',
      '  --content-on-error',
      '  --output-document=-',
      ...headers.map(([name, value]) => `  --header=${quoteShell(`${name}: ${value}`)}`),
      ...(body.kind === 'text' ? [`  --body-data=${quoteShell(body.text)}`] : []),
      ...(body.kind === 'file' ? [`  --body-file=${quoteShell(body.file.path)}`] : []),
      ...noOptions([quoteShell(url)]).map((word) => `  ${word}`),
    ),
  ]
}
