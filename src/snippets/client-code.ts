import type { OpenApiDocument } from '../openapi/document'
import { generate, listTargets } from './generate'
import { credentialOf } from './http-request'
import { normalize, type OperationToSample, sampleOrigin } from './normalize'
import { headerKey, isFormBody, outgoing } from './outgoing'
import type { SnippetParameter, SnippetRequest } from './request'

const languageLabels: Record<string, string> = {
  c: 'C',
  csharp: 'C#',
  clojure: 'Clojure',
  dart: 'Dart',
  fsharp: 'F#',
  go: 'Go',
  http: 'HTTP',
  java: 'Java',
  javascript: 'JavaScript',
  kotlin: 'Kotlin',
  node: 'Node.js',
  objc: 'Objective-C',
  ocaml: 'OCaml',
  php: 'PHP',
  powershell: 'PowerShell',
  python: 'Python',
  r: 'R',
  ruby: 'Ruby',
  rust: 'Rust',
  shell: 'Shell',
  swift: 'Swift',
}

const clientLabels: Record<string, string> = {
  curl: 'cURL',
  fetch: 'Fetch',
  axios: 'Axios',
  jquery: 'jQuery',
  xhr: 'XMLHttpRequest',
  requests: 'Requests',
  okhttp: 'OkHttp',
  unirest: 'Unirest',
  restsharp: 'RestSharp',
  httpclient: 'HttpClient',
  nsurlsession: 'NSURLSession',
  'java-net-http': 'java.net.http',
  'invoke-restmethod': 'Invoke-RestMethod',
  'invoke-webrequest': 'Invoke-WebRequest',
  'clj-http': 'clj-http',
}

export const languageLabel = (language: string): string => languageLabels[language] ?? language

export const clientLabel = (client: string): string => clientLabels[client] ?? client.replaceAll('-', ' ')

interface ClientCodeGroup {
  language: string
  label: string
  clients: string[]
}

/** The languages with their clients, for menus and selects. */
export function clientCodeGroups(): ClientCodeGroup[] {
  const groups = new Map<string, ClientCodeGroup>()
  for (const { language, client } of listTargets()) {
    const group = groups.get(language)
    if (group) group.clients.push(client)
    else groups.set(language, { language, label: languageLabel(language), clients: [client] })
  }
  return [...groups.values()]
}

/** The program for an operation of a document, ready to be copied. */
export const generateClientCode = (
  document: OpenApiDocument,
  operation: Pick<OperationToSample, 'path' | 'method' | 'serverUrl' | 'signIn' | 'bodySide'>,
  language: string,
  client: string,
): string => generate({ language, client, request: sendable(normalize({ document, ...operation })) })

/** The request as servers take it, whatever its document left out. */
export const sendable = (request: SnippetRequest): SnippetRequest =>
  withContentType(withFormFields(withCredentialsOnce(withHost(request))))

/** Where a document leaves its host open, the reader fills it in. */
const withHost = (request: SnippetRequest): SnippetRequest => ({
  ...request,
  baseUrl: request.baseUrl.replace(/^\/\//, 'https://').replace(/^\.*\//, `${sampleOrigin}/`),
})

/**
 * Many documents describe a credential twice, as a parameter too, and alternatives may want the same header. Servers
 * refuse two of them.
 */
function withCredentialsOnce(request: SnippetRequest): SnippetRequest {
  const taken = new Set<string>()
  const security = request.security.filter((each) => {
    const credential = credentialOf(each)
    const place = credential && placeOf(credential.place, credential.pair[0])
    if (!place || taken.has(place)) return !place
    taken.add(place)
    return true
  })
  const isElsewhere = ({ in: place, name }: SnippetParameter) => !taken.has(placeOf(place, name))
  const [parameters, headers] = [request.parameters, request.headers].map((all) => all.filter(isElsewhere))
  return { ...request, security, parameters: parameters!, headers: headers! }
}

const placeOf = (place: string, name: string): string => `${place} ${headerKey(name)}`

/** Many documents show a form as the text that is sent; programs are written from its fields. */
function withFormFields(request: SnippetRequest): SnippetRequest {
  const { body } = request
  if (typeof body?.value !== 'string' || !isFormBody(request)) return request
  const form = new URLSearchParams(body.value)
  const fields = Object.fromEntries([...form].map(([name]) => [name, form.getAll(name)]))
  return { ...request, body: { mediaType: body.mediaType, value: fields } }
}

/**
 * The request with its body's media type as a header, unless it has one. Many clients else call every text plain or
 * a form, which servers refuse.
 */
function withContentType(request: SnippetRequest): SnippetRequest {
  const { headers, body } = outgoing(request)
  const isType = ([name, value]: readonly [string, string]) =>
    headerKey(name) === 'content-type' && value.includes('/')
  if (!('mediaType' in body) || headers.some(isType)) return request
  const others = request.headers.filter(({ name }) => headerKey(name) !== 'content-type')
  return { ...request, headers: [...others, { name: 'Content-Type', in: 'header', value: body.mediaType }] }
}
