// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest'
import { isRecord, recordOf } from '../../base/record'
import { operationAuthKey, storeAuth } from '../../documents/requests/auth-storage'
import { writeDebugDraft } from '../../documents/requests/debug-drafts'
import { serveProtocol } from '../../host/protocol/serve-protocol'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { serve } from '../../host/protocol/test/servers'
import { serveLiveProtocols } from '../../host/sessions/serve-live-protocols'
import { serveSettings } from '../../host/settings/serve-settings'
import { hostForTests } from '../../host/test/host-for-tests'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { findOperation } from '../../openapi/reading/operations'
import { wholeOf } from '../../openapi/reading/whole-document'
import { replaceOperationInText } from '../../openapi/replace-operation'
import { updateSpecText } from '../../openapi/update-spec'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import { readPasted, withPasted } from '../../request/model/pasted-request'
import { debugRequestKey, type SavedDebugRequest } from '../../request/model/saved-debug-request'
import { createScratchRequest, type ScratchRequest } from '../../request/model/scratch-request'
import type { RequestState } from '../../request/model/sending/request-state'
import { suggestOperationPath } from '../../request/model/suggest-operation-path'
import { openDebugSession } from '../session/open-debug-session'
import { connectPage } from '../session/test/connect-page'
import { updatedOperation } from '../update-spec/updated-operation'
import { addScratch } from './add-scratch'
import { folderOf } from './add-to-spec-modal'

// Requests as the pages of public APIs show them, to be pasted. What holds "hush" is secret, and "mine" somebody's own.

const commands = [
  '-H "Authorization: Bearer hush1" -H "Accept: application/json" SERVER/repos/mine-1/mine-2/issues?state=open',
  '-H "Authorization: token hush2" -H "User-Agent: curl/8" SERVER/user/repos?per_page=100',
  '-u joe:hush3 SERVER/v1/charges -d amount=2000 -d currency=usd -d source=mine-3',
  '-u hush4: SERVER/v1/customers/4711 -d email=mine@mail.test',
  '-H "X-Api-Key: hush5" SERVER/customers/4711/orders',
  '-H "X-Api-Key: hush5" SERVER/customers/4711/orders/9182736',
  '"SERVER/data/2.5/weather?q=mine-town&appid=hush6&units=metric"',
  '"SERVER/maps/api/geocode/json?address=mine-street&key=hush7"',
  '-b "session_id=hush8; theme=dark" SERVER/account/settings',
  '-X DELETE -H "X-Api-Key: hush5" SERVER/customers/4711',
  '-X PATCH -H "Content-Type: application/json" -H "Authorization: Bearer hush1" SERVER/customers/4711 --data \'{"name":"mine-4"}\'',
  '-H "Content-Type: application/json" SERVER/auth/login --data \'{"user":"mine-5","password":"hush9"}\'',
  '-H "Content-Type: application/json" -H "Authorization: Bearer hush1" SERVER/v1/chat/completions --data \'{"model":"small","messages":[{"role":"user","content":"mine-6"}],"stream":false}\'',
  'SERVER/books/9780140449112',
  'SERVER/books/search?title=mine-7',
  'SERVER/books',
  '-X PUT -H "Content-Type: application/json" SERVER/books/9780140449112 --data \'{"title":"mine-8","pages":[1,2]}\'',
  '-H "Accept-Language: de" SERVER/countries/de',
  'SERVER/users/6f1b5c3e-9f6d-4a6c-8d2a-0123456789ab/posts?limit=5',
  '"SERVER/search?tag=a&tag=b&sort=-date"',
  '-H "Idempotency-Key: mine-9" -H "Authorization: Bearer hush1" -H "Content-Type: application/json" SERVER/payments --data \'{"amount":12.5}\'',
  '-F name=mine-10 -F size=3 SERVER/uploads',
  '-H "If-None-Match: mine-11" SERVER/feeds/news',
  '-I SERVER/status',
  '-H "Content-Type: text/plain" SERVER/notes --data-raw "mine-12"',
  '-H "Content-Type: application/xml" SERVER/invoices --data "<invoice><no>1</no></invoice>"',
  '"SERVER/v2/assets?ids=1,2,3&access_token=hush10"',
  '-H "X-Auth-Token: hush11" SERVER/projects/77/pipelines/88/jobs',
  '-X POST -H "Authorization: Bearer hush1" SERVER/projects/77/pipelines/88/retry',
  'SERVER/',
]

/** Nobody else can tell names in a path from its words. */
const typedPaths: Record<string, string> = { '/repos/mine-1/mine-2/issues': '/repos/{owner}/{repo}/issues' }

/** What its author has said, and no request knows. */
const described = {
  '/customers/{customerId}': {
    delete: {
      operationId: 'removeCustomer',
      tags: ['Customers'],
      description: 'For ever.',
      parameters: [{ name: 'customerId', in: 'path', required: true }],
      responses: { 204: { description: 'Gone' }, 404: { description: 'Unknown' } },
    },
  },
  '/books/{isbn}': {
    get: {
      operationId: 'getBook',
      summary: 'Get a book',
      tags: ['Books'],
      parameters: [{ name: 'isbn', in: 'path', required: true }],
      responses: { 200: { description: 'The book' } },
    },
  },
}

/**
 * Builds the starting document in the form of the given version, with the described operations in
 * it and the test server as its only server.
 */
function documentOf(version: string, server: string): OpenApiDocument {
  const info = { title: 'Public', version: '1' }
  // A copy, because the loop below writes into the parameters. Without it, the type set for 2.0
  // would still be there when the 3.x cases add their schema.
  const paths = structuredClone(described) as unknown as OpenApiDocument['paths']
  const isOld = version === '2.0'
  // Each described operation has exactly one parameter, so the first is enough. Version 2.0 states
  // the type on the parameter itself, 3.x inside a schema.
  for (const item of Object.values(paths!))
    for (const { parameters } of Object.values(recordOf(item)).filter(isRecord))
      Object.assign((parameters as object[])[0]!, isOld ? { type: 'string' } : { schema: { type: 'string' } })
  // Version 2.0 has no list of servers: host and port are taken out of the address and the scheme
  // stands apart.
  return isOld
    ? { swagger: version, info, host: new URL(server).host, schemes: ['http'], paths }
    : { openapi: version, info, servers: [{ url: server }], paths }
}

const engine = useEngine()
/**
 * Every step reads the document from its text again, so what is checked is what would be saved and
 * not an object left over in memory.
 */
const read = (text: string) => parseSpecCached(text) as OpenApiDocument

// Each command is pasted, added to the document, sent from there and compared with what the server
// hears; then it gets one more query parameter, which is written back. All thirty share one text,
// so a later request meets the operations that earlier ones have added. The checks after the loop
// look at the document as a whole.
test.each(['2.0', '3.0.3', '3.1.0'])(
  'thirty requests join a document of version %s, change, and are sent from there as before',
  async (version) => {
    const { host } = hostForTests()
    serveProtocol(host, engine)
    serveLiveProtocols(host)
    serveSettings(host)
    connectPage(host)
    // One line for each request received. Join writes a missing header as nothing but keeps its
    // space, so the method and the address are always the first two words.
    const heard: string[] = []
    const server = await serve(async (request, response) => {
      const { authorization, cookie } = request.headers
      const keys = ['x-api-key', 'x-auth-token', 'idempotency-key'].map((name) => request.headers[name])
      // Takes out multipart boundaries, which are a run of dashes with letters and digits behind
      // it.
      const body = String(Buffer.concat(await request.toArray())).replace(/-{6,}\w+/g, '')
      heard.push([request.method, request.url, authorization, cookie, ...keys, body].join(' '))
      response.end('{}')
    })
    const documentId = `public-${version}`
    // The only form in which the document passes from one command to the next.
    let text = JSON.stringify(documentOf(version, server), null, 2)

    for (const [index, command] of commands.entries()) {
      const blank = createScratchRequest(documentId, 'http', { id: `${documentId}-${index}` })
      // Replaces the first SERVER only, and each command has just one.
      const [pasted] = readPasted(`curl ${command.replace('SERVER', server)}`)
      // Method and auth are taken out of the fields because a quick request keeps them elsewhere:
      // the method under another name, the auth beside the request and not in it.
      const { requestMethod, auth, ...fields } = withPasted(
        { ...blank.request } as unknown as RequestState,
        pasted!,
      )
      const scratch: ScratchRequest = {
        ...blank,
        auth: auth!,
        request: { ...blank.request, ...(fields as Partial<SavedDebugRequest>), method: requestMethod! },
      }
      const document = read(text)
      const { path, serverUrl } = suggestOperationPath(scratch, server, document)
      // Operations are keyed by lower-case methods. A path listed in typedPaths is replaced as a
      // user would do it by hand; the others stay as suggested.
      const place = { path: typedPaths[path] ?? path, method: scratch.request.method.toLowerCase() }
      const known = findOperation(document, place)?.operation
      // An operation that is already there keeps its summary and folder: getBook stays "Get a
      // book", and removeCustomer, which has no summary, gets an empty title. A new one takes the
      // title of the quick request and no folder.
      const [title, folder] = known ? [known.summary ?? '', folderOf(known)] : [scratch.title, null]
      const choice = { ...place, title, folder, overwrite: true, serverUrl }
      const saved = addScratch(document, scratch, choice, { auth: scratch.auth })
      text = updateSpecText(text, saved.document)
      // The last checks allow no secret in the text, yet the server must hear it. So the draft and
      // the auth have to be stored under the operation before its session opens.
      writeDebugDraft(documentId, place.path, place.method, saved.operation)
      if (scratch.auth.type !== 'none') storeAuth(operationAuthKey(documentId, place), scratch.auth)

      // Opened by path and method from the text just written, as if somebody had picked the
      // operation in the document.
      const session = openDebugSession({ documentId, ...place }, wholeOf(read(text)))!
      // Registered at once, so that the session also ends when one of the expectations below
      // fails.
      onTestFinished(session.end)
      await session.start()
      expect(session.store.getState().error, command).toBe('')
      // The start has been awaited and the commands run one by one, so the last line heard belongs
      // to this command.
      const told = heard.at(-1)!
      const secrets = command.match(/hush\d+/g) ?? []
      // Basic auth sends name and password in Base64, where "hush3" cannot be found as it was
      // typed, so the scheme is enough there. A command without secrets passes, since every is
      // true for an empty list.
      const isSigned = secrets.every((secret) => told.includes(secret) || /Basic /.test(told))
      // The command is compared along with the result only so that a failure shows which one it
      // was.
      expect([command, isSigned]).toEqual([command, true])
      // Takes what follows SERVER up to a space or a quote, as in "/books/search?title=mine-7".
      // The address heard is decoded first, because "1,2,3" may arrive with its commas encoded.
      const address = /SERVER([^\s"]*)/.exec(command)![1]!
      expect(decodeURIComponent(told.split(' ')[1]!)).toBe(address)

      // Joined with "&" if the address has a query already, otherwise with "?". The value contains
      // "mine", so the check after the loop fails if more than the parameter's name reaches the
      // document.
      session.store.getState().setUrl((url) => `${url}${url.includes('?') ? '&' : '?'}trace=mine-99`)
      const op = findOperation(read(text), place)!.operation
      const edited = session.buildOperation()[debugRequestKey] as SavedDebugRequest
      const wanted = { summary: op.summary ?? '', parameters: true, bodyExample: false }
      const updated = updatedOperation({ doc: read(text), op }, place, edited, wanted)!
      text = replaceOperationInText(text, place.path, place.method, updated)
      expect(JSON.stringify(findOperation(read(text), place)!.operation.parameters)).toContain('"trace"')
    }

    // No secret, no value of the user's own and neither of the two ids may be left anywhere. The
    // pattern takes whole lines, so a failure prints the places at fault.
    expect(text.match(/.*(?:hush|mine|4711|9780140449112).*/g)).toBeNull()
    expect((await validateOpenApiDocument(text)).errors).toEqual([])
    const { paths = {} } = read(text)
    // What the author wrote must outlast all requests. Parameters only have to exist, since
    // "trace" has joined them; toMatchObject lets further fields and paths pass.
    expect(paths).toMatchObject(
      JSON.parse(JSON.stringify(described), (key, value) =>
        key === 'parameters' ? expect.anything() : value,
      ),
    )
    // The customer's id takes the name that the document already uses, "search" stays a word
    // although /books/{isbn} would fit it, and the long user id becomes a template.
    expect(Object.keys(paths)).toEqual(
      expect.arrayContaining(['/customers/{customerId}/orders/{id}', '/books/search', '/users/{id}/posts']),
    )
  },
)
