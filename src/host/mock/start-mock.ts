import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { MockedDocument, MockOptions, MockRequestRecord, RunningMock } from '../../bridge/services/mock'
import type { OpenApiDocument } from '../../openapi/document'
import { asTypedIn } from '../../openapi/exact-json'
import { serverPath } from '../../openapi/reading/servers'
import { type DocumentText, wholeOf, wholeOfText } from '../../openapi/reading/whole-document'
import { listenLocally } from '../listen-locally'
import { requestProblems } from './check-request'
import { pathBelow, routeFinder } from './find-route'
import { type MockRoute, mockRoutes, refuseUnknownOverrides } from './mock-routes'
import { recordedBody, recordedPath } from './recorded-text'

const mostRecords = 500
/** Of a body that is recorded. */
const mostBytes = 65_536

export interface Mock {
  describe(): RunningMock
  /** Oldest first. */
  records: MockRequestRecord[]
  /** Answers from now on what a newer state of the document says, at the same address. */
  update(spec: MockedDocument): Promise<void>
  stop(): Promise<void>
}

/**
 * Serves what a document says its API answers, to programs on this machine.
 *
 * @param spec as text, or what that says: then long numbers are rounded
 * @param onRequest called after each request that was recorded
 */
export async function startMock(
  spec: MockedDocument,
  options: MockOptions,
  onRequest: () => void,
): Promise<Mock> {
  let { document, routes } = read(spec)
  const basePath = withSlash(options.basePath ?? serverPath(document))
  // Later an operation may go: it may also come back.
  refuseUnknownOverrides(options.overrides, routes)
  let find = routeFinder(routes)
  const records: MockRequestRecord[] = []
  let requestCount = 0

  function read(given: MockedDocument) {
    const isText = typeof given.text === 'string'
    const document = isText ? wholeOfText(given as DocumentText) : wholeOf(given as OpenApiDocument)
    const asTyped = isText ? asTypedIn(given.text as string) : undefined
    return { document, routes: mockRoutes(document, options.overrides, asTyped) }
  }
  const routeOf = (method: string, url: string): MockRoute | undefined => {
    const path = pathBelow(basePath, url)
    return path === undefined ? undefined : find(method, path)
  }
  const record = (request: IncomingMessage, route: MockRoute | undefined, body: Buffer, isWhole: boolean) => {
    const text = recordedBody(body, request.headers['content-type'])
    requestCount++
    const received = { url: request.url!, headers: request.headers, body: isWhole ? body : undefined }
    const described = document
    let problems: string[] | undefined
    records.push({
      timestamp: Date.now(),
      method: request.method!,
      path: recordedPath(request.url!),
      ...(route && { matchedRoute: `${route.method} ${route.path}` }),
      ...(text && { body: text }),
      // Looked for when somebody reads the log: an answer need not wait for it.
      get problems() {
        problems ??= route ? requestProblems(described, route.placed, received) : []
        return problems
      },
    })
    if (records.length > mostRecords) records.shift()
    onRequest()
  }

  const server = createServer((request, response) => {
    allowPages(request, response)
    if (request.method === 'OPTIONS' && request.headers['access-control-request-method']) {
      response.writeHead(204).end()
      return
    }
    const body: Buffer[] = []
    let size = 0
    request.on('data', (chunk: Buffer) => {
      if (size < mostBytes) body.push(chunk)
      size += chunk.length
    })
    request.on('end', () => {
      const route = routeOf(request.method!, request.url!)
      record(request, route, Buffer.concat(body), size < mostBytes)
      const answer = () => respond(response, request, route, basePath)
      if (options.latencyMs) setTimeout(answer, options.latencyMs)
      else answer()
    })
  })
  const url = await listenLocally(server, options.port)

  const id = randomUUID()
  return {
    records,
    async update(newer) {
      ;({ document, routes } = read(newer))
      find = routeFinder(routes)
    },
    describe: () => ({
      id,
      url,
      basePath,
      documentId: options.documentId ?? '',
      documentName: options.documentName ?? '',
      routes: routes.map(({ method, path, status }) => ({ method, path, status })),
      requestCount,
    }),
    stop: () =>
      new Promise((stopped) => {
        server.close(() => stopped())
        server.closeAllConnections()
      }),
  }
}

const withSlash = (path: string): string => (path === '' || path.startsWith('/') ? path : `/${path}`)

/** A front end under test runs on an origin of its own. There is nothing here that it may not see. */
function allowPages({ headers }: IncomingMessage, response: ServerResponse): void {
  if (!headers.origin) return
  response.setHeader('Access-Control-Allow-Origin', headers.origin)
  response.setHeader('Access-Control-Allow-Credentials', 'true')
  response.setHeader('Vary', 'Origin')
  const method = headers['access-control-request-method']
  if (method) response.setHeader('Access-Control-Allow-Methods', method)
  const names = headers['access-control-request-headers']
  if (names) response.setHeader('Access-Control-Allow-Headers', names)
}

function respond(
  response: ServerResponse,
  { method, url, headers }: IncomingMessage,
  route: MockRoute | undefined,
  basePath: string,
): void {
  if (!route) {
    const hint = pathBelow(basePath, url!) ? '' : ` Its paths begin with ${basePath}.`
    refuse(response, 404, `This mock has no route for ${method} ${url}.${hint}`)
    return
  }
  if (route.status < 200) {
    // Such an answer only announces another one, and the caller would wait for it for ever.
    refuse(response, 501, `A mock can't answer with status ${route.status} alone.`)
    return
  }
  const { media, body, headers: told } = route.answer(headers.accept)
  // A page that sends cookies may read only those that are named.
  if (headers.origin) response.setHeader('Access-Control-Expose-Headers', Object.keys(told).join(', '))
  for (const [name, value] of Object.entries(told)) response.setHeader(name, value)
  if (route.status === 204 || route.status === 304) {
    response.writeHead(route.status).end()
    return
  }
  response.writeHead(route.status, {
    ...(media !== undefined && { 'Content-Type': media }),
    'Content-Length': Buffer.byteLength(body),
  })
  response.end(body)
}

function refuse(response: ServerResponse, status: number, error: string): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify({ error }))
}
