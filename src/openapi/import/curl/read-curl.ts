import { fillBraces } from '../../../base/names-in-braces'
import { isSecretValue } from '../../../base/secret-name'
import { withForm } from '../form-in-text'
import { readPairs } from '../read-address'
import { apiKeyScheme, httpScheme } from '../read-credentials'
import type { SourceApi, SourceAuth, SourceField, SourceRequest } from '../source-api'
import type { Warnings } from '../warnings'
import { type Argument, readArguments } from './options'
import { encodePair, fileName, readData, readForm, readUpload } from './read-body'
import { readShell, type ShellCommand } from './read-shell'

/** Of variables that name others. */
const deepest = 5

/** What may stand before the name of a command. */
export const before = /sudo|time|exec|command|nohup|if|while|until|then|do|!/

const isBefore = new RegExp(`^(?:${before.source})$`)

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
    const start = command.words.findIndex((word) => !isBefore.test(word))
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
  headers.push(...valuesOf('since').slice(-1).flatMap(readTime))
  if (has('json') && !headers.some(({ name }) => /^accept$/i.test(name))) {
    headers.push({ name: 'Accept', value: 'application/json' })
  }
  const warn = (text: string) => warnings.add(text, command.comment)
  if (has('socket')) {
    warn('A socket of this machine can not be reached: these requests go to their address instead')
  }
  if (has('route')) {
    warn('Proxies and other ways to a server were left out: these requests go straight to their address')
  }
  if (has('certificate')) warn('Client certificates have to be added in the settings')
  if (has('config') || valuesOf('header').some((header) => header.startsWith('@'))) {
    warn('Files with options or headers were not read')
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
  const match = /^([^:;@][^:;]*)(?::\s*(\S[\s\S]*)|;\s*)$|^(accept|user-agent|content-type):$/i.exec(
    text.trim(),
  )
  return match ? [{ name: (match[1] ?? match[3])!.trim(), value: match[2] ?? '' }] : []
}

/** A minus in front turns the question round. Anything else than a date is a file, whose own time is meant. */
function readTime(text: string): SourceField[] {
  const [, isBefore, date = ''] = /^(-?)(.*)$/s.exec(text)!
  const spoken = date.replace(/^(\d{4})(\d\d)(\d\d)$/, '$1-$2-$3')
  // Without a zone it is that of all servers.
  const time = [`${spoken} GMT`, spoken].map(Date.parse).find(Number.isFinite)
  if (time === undefined) return []
  return [
    { name: isBefore ? 'If-Unmodified-Since' : 'If-Modified-Since', value: new Date(time).toUTCString() },
  ]
}
