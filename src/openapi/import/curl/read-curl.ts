import { fillBraces, inBraces } from '../../../base/names-in-braces'
import { isSecretValue } from '../../../base/secret-name'
import { formType, withForm } from '../form-in-text'
import { readPairs } from '../read-address'
import { apiKeyScheme, httpScheme } from '../read-credentials'
import type {
  SourceApi,
  SourceAuth,
  SourceBody,
  SourceField,
  SourceFormField,
  SourceRequest,
} from '../source-api'
import type { Warnings } from '../warnings'
import { type Argument, readArguments } from './options'
import { readShell, type ShellCommand } from './read-shell'

/** Of variables that name others. */
const deepest = 5

const before = /^(?:sudo|time|exec|command|nohup|if|while|until|then|do|!)$/

/**
 * The requests of all curl commands in a script; other commands say nothing about an API.
 *
 * @param isAlone puts the variables that the script sets into its requests, which go where nobody knows them
 */
export function readCurl(text: string, warnings: Warnings, isAlone = false): SourceApi {
  const { commands, variables } = readShell(text)
  const fill = (word: string, depth = 0): string =>
    fillBraces(word, (name) => {
      const value = variables.get(name)
      return value === undefined || depth > deepest ? undefined : fill(value, depth + 1)
    })
  const run = ({ words, input, ...others }: ShellCommand): ShellCommand => ({
    ...others,
    words: words.map((word) => fill(word)),
    ...(input !== undefined && { input: fill(input) }),
  })
  const requests = (isAlone ? commands.map(run) : commands).flatMap((command) => {
    const start = command.words.findIndex((word) => !before.test(word))
    if (!/^(?:.*[\\/])?curl(?:\.exe)?$/i.test(command.words[start] ?? '')) return []
    return requestsOf(readArguments(command.words.slice(start + 1)), command, warnings)
  })
  return {
    title: 'cURL Requests',
    tags: [],
    requests,
    variables: Array.from(variables, ([name, value]) => ({
      name,
      value,
      secret: isSecretValue(name, value),
    })),
  }
}

/** One command may send several requests: to several URLs, or parted by "--next". */
function requestsOf(given: readonly Argument[], command: ShellCommand, warnings: Warnings): SourceRequest[] {
  const end = given.findIndex(({ option }) => option === 'next')
  const own = end < 0 ? given : given.slice(0, end)
  const shared = readRequest(own, command, warnings)
  const isLiteral = own.some(({ option }) => option === 'literal')
  const urls = own.flatMap(({ option, value }) =>
    option === 'url' ? [isLiteral ? literal(value) : value] : [],
  )
  return [
    ...urls.map((url) => ({ ...shared, ...aimed(shared, url) })),
    ...(end < 0 ? [] : requestsOf(given.slice(end + 1), command, warnings)),
  ]
}

/** Braces that hold no name of a variable are sent as they stand: here they would ask for a value. */
const literal = (url: string) =>
  url.replace(/(?<!\{)\{(?![\w-]*\}|\{)[^{}]*\}/g, (braces) => `%7B${braces.slice(1, -1)}%7D`)

/** What `-G` and `--url-query` add stands behind the URL's own query, and an uploaded file's name ends a folder. */
function aimed(
  { querystring: added, body }: SourceRequest,
  url: string,
): Pick<SourceRequest, 'url' | 'query' | 'querystring'> {
  const [, target = '', own] = /^([^?#]*)(?:\?([^#]*))?/.exec(url)!
  const querystring = own || added ? [own, added].filter(Boolean).join('&') : own
  const file = body?.kind === 'file' && !body.mediaType && target.endsWith('/') ? fileName(body.path) : ''
  return { url: target + encodeURIComponent(file), query: readPairs(querystring ?? ''), querystring }
}

function readRequest(given: readonly Argument[], command: ShellCommand, warnings: Warnings): SourceRequest {
  const valuesOf = (wanted: Argument['option']) =>
    given.flatMap(({ option, value }) => (option === wanted ? [value!] : []))
  const has = (wanted: Argument['option']) => given.some(({ option }) => option === wanted)
  const headers = valuesOf('header').flatMap(readHeader)
  const cookies = valuesOf('cookie').filter((cookie) => cookie.includes('='))
  if (cookies.length > 0) headers.push({ name: 'Cookie', value: cookies.join('; ') })
  const own = { 'User-Agent': valuesOf('agent'), Referer: valuesOf('referer') }
  for (const [name, values] of Object.entries(own)) {
    const value = values.at(-1)
    if (value || (value === '' && name === 'User-Agent')) headers.push({ name, value })
  }
  for (const range of valuesOf('range')) headers.push({ name: 'Range', value: `bytes=${range}` })
  if (has('json') && !headers.some(({ name }) => /^accept$/i.test(name))) {
    headers.push({ name: 'Accept', value: 'application/json' })
  }
  if (has('socket')) {
    const text = 'A socket of this machine can not be reached: these requests go to their address instead'
    warnings.add(text, command.comment || 'curl')
  }
  if (has('config') || valuesOf('header').some((header) => header.startsWith('@'))) {
    warnings.add('Files with options or headers were not read', command.comment || 'curl')
  }

  const data = readData(given, command)
  const isQuery = has('get')
  const upload = valuesOf('upload').at(-1)
  const body = readForm(given) ?? readUpload(upload, command) ?? (isQuery ? undefined : data)
  const method = valuesOf('method').at(-1)
  const auth = readProof(has, (option) => valuesOf(option).at(-1))
  const natural = has('head') ? 'HEAD' : upload !== undefined ? 'PUT' : body ? 'POST' : 'GET'
  return withForm({
    ...(command.comment && { name: command.comment }),
    method: method || natural,
    url: '',
    query: [],
    querystring: [
      ...(isQuery && data?.kind === 'text' ? [data.text] : []),
      ...valuesOf('query').map((pair) => (pair.startsWith('+') ? pair.slice(1) : encodePair(pair))),
    ].join('&'),
    headers,
    ...(body && { body }),
    ...(auth && { auth }),
    responses: [],
  })
}

function readProof(
  has: (option: Argument['option']) => boolean,
  last: (option: Argument['option']) => string | undefined,
): SourceAuth | undefined {
  const token = last('bearer')
  if (token !== undefined) return { ...httpScheme('bearer'), signIn: { type: 'bearer', fields: { token } } }
  const [, username = '', password = ''] = /^([^:]*):?(.*)$/s.exec(last('user') ?? '')!
  if (has('aws')) {
    const [, , region = '', service = ''] = last('aws')!.split(':')
    const fields = { accessKey: username, secretKey: password, region, service }
    return { ...apiKeyScheme('header', 'Authorization'), signIn: { type: 'awsv4', fields } }
  }
  const type = (['digest', 'ntlm', 'negotiate', 'user'] as const).find(has)
  if (!type) return undefined
  const scheme = type === 'user' ? 'basic' : type
  return { ...httpScheme(scheme), signIn: { type: scheme, fields: { username, password } } }
}

function readHeader(text: string): SourceField[] {
  // "Name;" sends it empty, "Name:" takes it away: of those that go out by themselves an empty one means that.
  const match = /^([^:;@][^:;]*)(?::\s*(\S[\s\S]*)|;\s*)$|^(accept|user-agent):$/i.exec(text.trim())
  return match ? [{ name: (match[1] ?? match[3])!.trim(), value: match[2] ?? '' }] : []
}

const fileName = (path = ''): string => /[^\\/]*$/.exec(path)![0]

/** Of a whole file nobody says what it is. */
const readUpload = (path: string | undefined, { input }: ShellCommand): SourceBody | undefined =>
  path === undefined
    ? undefined
    : /^[-.]$/.test(path) && input !== undefined
      ? { kind: 'text', text: input }
      : { kind: 'file', path }

/** All pieces of data make one body. */
function readData(given: readonly Argument[], { input }: ShellCommand): SourceBody | undefined {
  const pieces = given.filter(({ option }) => isData(option))
  const isJson = pieces.some(({ option }) => option === 'json')
  const mediaType = isJson ? 'application/json' : formType
  const [only] = pieces
  const path = pieces.length === 1 ? fileIn(only!) : undefined
  if (path !== undefined && only!.option !== 'encoded' && !(path === '-' && input !== undefined)) {
    return { kind: 'file', mediaType, path }
  }
  const texts = pieces.map((piece) => {
    const { option, value = '' } = piece
    const path = fileIn(piece)
    // Nobody knows here what the file holds. As a variable it waits for somebody who does.
    const text =
      path === '-' && input !== undefined ? input : path && inBraces(path.replace(/[^\w.-]+/g, '-'))
    if (option === 'data' && text !== undefined && !/^\s*[[{]/.test(text)) return text.replace(/[\r\n]/g, '')
    if (option !== 'encoded') return text ?? value
    return text === undefined
      ? encodePair(value)
      : encodePair(`${value.slice(0, value.indexOf('@'))}=${text}`)
  })
  return texts.length > 0 ? { kind: 'text', mediaType, text: texts.join(isJson ? '' : '&') } : undefined
}

const isData = (option: Argument['option']): boolean =>
  ['data', 'binary', 'raw', 'encoded', 'json'].includes(option)

/** "@path", of an encoded piece also "name@path". */
const fileIn = ({ option, value = '' }: Argument): string | undefined =>
  option === 'raw' ? undefined : (option === 'encoded' ? /^[^=@]*@(.+)$/s : /^@(.+)$/s).exec(value)?.[1]

/** "name=text", "=text" or "text". */
function encodePair(text: string): string {
  const [, name = '', value = ''] = /^(?:([^=]*)=)?([\s\S]*)$/.exec(text)!
  return (name && `${name}=`) + encodeURIComponent(value).replace(/%7B%7B([\w.-]+)%7D%7D/g, '{{$1}}')
}

function readForm(given: readonly Argument[]): SourceBody | undefined {
  const fields = given.flatMap(({ option, value }): SourceFormField[] => {
    if (option !== 'form' && option !== 'formText') return []
    const [, name = '', content = ''] = /^([^=]*)=([\s\S]*)$/.exec(value) ?? []
    if (option === 'formText') return [{ name, value: content }]
    if (/^[@<]/.test(content)) return [{ name, value: '', isFile: true }]
    const mediaType = /;\s*type=\s*([^;\s]+)/.exec(content)?.[1]
    return [
      {
        name,
        ...(mediaType && { mediaType }),
        value: content
          .replace(/;\s*(?:type|filename|headers|encoder)=.*$/s, '')
          .replace(/^"(.*)"$/s, (_, quoted: string) => quoted.replace(/\\(["\\])/g, '$1')),
      },
    ]
  })
  return fields.length > 0 ? { kind: 'form', mediaType: 'multipart/form-data', fields } : undefined
}
