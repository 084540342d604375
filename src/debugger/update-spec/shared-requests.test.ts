// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest'
import { startAgent } from '../../../e2e/servers/a2a'
import { startGraphqlServer } from '../../../e2e/servers/graphql'
import { startGrpcServer } from '../../../e2e/servers/grpc'
import { startMcpServer } from '../../../e2e/servers/mcp'
import { startWebSocketServer } from '../../../e2e/servers/websocket'
import { namesInBraces } from '../../base/names-in-braces'
import type { JsonObject } from '../../base/record'
import { writeDebugDraft } from '../../documents/requests/debug-drafts'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { serveProtocol } from '../../host/protocol/serve-protocol'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { serve } from '../../host/protocol/test/servers'
import { serveLiveProtocols } from '../../host/sessions/serve-live-protocols'
import { serveSettings } from '../../host/settings/serve-settings'
import { hostForTests } from '../../host/test/host-for-tests'
import type { OpenApiDocument } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import { parseSpecCached } from '../../openapi/parse-spec'
import { findOperation } from '../../openapi/reading/operations'
import { wholeOf } from '../../openapi/reading/whole-document'
import { replaceOperationInText } from '../../openapi/replace-operation'
import { updateSpecText } from '../../openapi/update-spec'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import { debugRequestKey, type SavedDebugRequest } from '../../request/model/saved-debug-request'
import { createScratchRequest, type ScratchRequest } from '../../request/model/scratch-request'
import { homeOfDocument } from '../../request/model/variables'
import { addScratch } from '../add-request/add-scratch'
import { openDebugSession } from '../session/open-debug-session'
import { connectPage } from '../session/test/connect-page'
import { editedSettings, withSettings } from './sent-settings'
import { updatedOperation } from './updated-operation'

const engine = useEngine()
/**
 * Every document in this test keeps its single operation here. The SSE life builds its URL on the
 * same /shared path and expects it back in the colleague's request, so the two must change
 * together.
 */
const place = { path: '/shared', method: 'post' }
const read = (text: string) => parseSpecCached(text) as OpenApiDocument

/**
 * Opens a debug session on a document's text, for the author and later for the colleague, and ends
 * it when the test finishes. The assertion holds only for a document that has the operation at
 * place.
 */
function open(documentId: string, text: string) {
  const session = openDebugSession({ documentId, ...place }, wholeOf(read(text)))!
  onTestFinished(session.end)
  // Both additions are read once, at opening: parsed does not follow later edits in the store,
  // which have to be fetched with buildOperation or editedSettings.
  return { ...session, validServers: session.servers(), parsed: session.found.getState() }
}
type Opened = ReturnType<typeof open>

interface Life {
  request: Partial<SavedDebugRequest>
  config?: JsonObject
  messages?: ScratchRequest['messages']
  /** Its user goes on with it, and types the last secret. */
  change: (session: Opened) => void
  /** What the server has heard of a colleague. */
  heard: () => unknown
  expected: unknown
}

/**
 * A header parameter with a filled-in secret. Values are keyed by the JSON of place and name, so
 * X-Token is found under ["header","X-Token"]; gRPC passes a lower-case name because metadata keys
 * are lower case.
 */
const key = (name = 'X-Token'): Pick<SavedDebugRequest, 'parameters' | 'values'> => ({
  parameters: [{ name, in: 'header', schema: { type: 'string' } }],
  values: { [`["header","${name}"]`]: { value: 'first-one', enabled: true } },
})
/**
 * An A2A message with a secret under a telling member name, in metadata, while the text can carry
 * a word that no name gives away.
 */
const say = (text: string, secret: string) => ({
  jsonrpc: '2.0',
  id: 1,
  method: 'SendMessage',
  params: { message: { messageId: '1', role: 'ROLE_USER', parts: [{ text }] }, metadata: { secret } },
})
/**
 * Has the server closed when the test finishes, also after a failure, and returns it with its own
 * type so that it can wrap the awaited start.
 */
const closing = <Server extends { close(): void }>(server: Server): Server => {
  onTestFinished(() => server.close())
  return server
}

/** Nothing but its user's word tells that it is a secret. */
const kept = new Map([['swordfish', 'word']])

/**
 * Each entry is a function, so a server starts only within the test of its protocol. The keys of
 * this table are also the list of test cases: a new entry is tested without further wiring.
 */
const lives: Partial<Record<Protocol, () => Promise<Life>>> = {
  async graphql() {
    const server = closing(await startGraphqlServer())
    const query = 'query ($password: ID!) { user(id: $password) { name } }'
    return {
      request: {
        ...key(),
        url: server.endpoint,
        body: JSON.stringify({ query, variables: { password: 'second-one' } }),
      },
      // Changes the query as well as the secret: the first "name" becomes "id: name", an alias, so
      // the selection reads { id: name } and the reply still has the name.
      change: ({ store }) =>
        store.setState({
          body: JSON.stringify({
            query: query.replace('name', 'id: name'),
            variables: { password: 'third-one' },
          }),
        }),
      heard: () => server.lastHeaders['x-token'],
      expected: 'colleague',
    }
  },
  async websocket() {
    const server = closing(await startWebSocketServer())
    return {
      request: { ...key(), url: `${server.url}/live` },
      messages: [
        { id: 'a', name: 'Sign in', type: 'json', body: '{"password": "second-one", "to": "swordfish"}' },
      ],
      // Each message keeps its id and name. Its body moves the secret from password to secret,
      // repeats swordfish and adds a harmless member, so a new secret under a new name has to be
      // caught too.
      change: ({ store }) =>
        store.setState(({ messageGroups }) => ({
          messageGroups: messageGroups.map((each) => ({
            ...each,
            body: '{"secret": "third-one", "to": "swordfish", "room": 7}',
          })),
        })),
      heard: () => server.lastHeaders['x-token'],
      expected: 'colleague',
    }
  },
  async grpc() {
    const server = closing(await startGrpcServer())
    return {
      request: { ...key('x-token'), url: server.address },
      config: { service: 'shop.v1.Shop', method: 'GetPet' },
      messages: [
        { id: 'a', name: 'A', type: 'json', body: '{"name": "Tom"}', response: '{"token": "second-one"}' },
      ],
      // The first message keeps its expected response, with second-one inside, while a second
      // message brings third-one. Secrets must therefore be found in responses and in added
      // messages as well.
      change: ({ store }) =>
        store.setState(({ messageGroups }) => ({
          messageGroups: [
            ...messageGroups.map((each) => ({ ...each, body: '{"name": "Kim"}' })),
            { id: 'b', name: 'B', type: 'json', body: '{"password": "third-one"}' },
          ],
        })),
      heard: () => server.lastMetadata['x-token'],
      expected: 'colleague',
    }
  },
  async mcp() {
    const server = closing(await startMcpServer())
    const call = (text: string, token: string) =>
      JSON.stringify({ method: 'tools/call', params: { name: 'echo', arguments: { text, token } } })
    return {
      request: { ...key(), url: server.endpoint, body: call('hi swordfish', 'second-one') },
      change: ({ store }) => store.setState({ body: call('hello swordfish', 'third-one') }),
      heard: () => server.lastHeaders['x-token'],
      expected: 'colleague',
    }
  },
  async a2a() {
    const server = closing(await startAgent())
    return {
      request: { ...key(), url: server.endpoint, body: JSON.stringify(say('hi swordfish', 'second-one')) },
      change: ({ store }) => store.setState({ body: JSON.stringify(say('hello swordfish', 'third-one')) }),
      heard: () => 'no more',
      expected: 'no more',
    }
  },
  async sse() {
    let heard: unknown
    // Keeps the address that was asked for and answers with a single event; the blank line after
    // the data is what completes an event in this format.
    const url = await serve((request, response) => {
      heard = request.url
      response.setHeader('content-type', 'text/event-stream').end('data: hello\n\n')
    })
    return {
      request: { ...key(), url: `${url}/shared?topic=a&access_token=second-one`, body: '' },
      change: ({ store }) => store.getState().setUrl((address) => `${address}&password=third-one&room=7`),
      // A function, because the address is known only after the colleague has sent. Of the four
      // query parameters only access_token is expected, filled by setAuth: the tried values of
      // topic and room must not travel with the document.
      heard: () => heard,
      expected: '/shared?access_token=colleague',
    }
  },
}

test.each(Object.keys(lives) as Protocol[])(
  'who has only the file can send a %s request that was saved twice, and knows none of its secrets',
  async (protocol) => {
    const { host } = hostForTests()
    serveProtocol(host, engine)
    serveLiveProtocols(host)
    serveSettings(host)
    connectPage(host)
    const life = await lives[protocol]!()
    const blank = createScratchRequest('d', protocol)
    // Lays the life over a blank request of its protocol. The method is set to POST to agree with
    // place, and a config is merged into the protocol's extension instead of replacing what the
    // blank one has there.
    const scratch: ScratchRequest = {
      ...blank,
      ...(life.messages && { messages: life.messages }),
      request: { ...blank.request, method: 'POST', ...life.request },
      operation: {
        ...blank.operation,
        ...(life.config && {
          [`x-${protocol}`]: { ...(blank.operation[`x-${protocol}`] as object), ...life.config },
        }),
      },
    }
    const empty = 'openapi: 3.1.0\ninfo: {title: Shared, version: "1"}\npaths: {}\n'
    const server = scratch.request.url.replace(/(?<=\w)\/.*$/, '')
    const choice = {
      ...place,
      title: 'Shared',
      folder: null,
      overwrite: false,
      ...(protocol === 'sse' && { serverUrl: server }),
    }
    // First save. The document's text must be free of secrets, while the returned operation is
    // stored as the author's draft, from which the author's session is opened below.
    const { document, operation } = addScratch(read(empty), scratch, choice, { kept })
    const first = updateSpecText(empty, document)
    writeDebugDraft(`${protocol}-author`, place.path, place.method, operation)

    const author = open(`${protocol}-author`, first)
    // The edit has to come before buildOperation and editedSettings, since both read the session
    // as it is when they are called.
    life.change(author)
    const doc = read(first)
    const op = findOperation(doc, place)!.operation
    const edited = author.buildOperation()[debugRequestKey] as SavedDebugRequest
    const wanted = { summary: 'Shared', parameters: true, bodyExample: false }
    const updated = updatedOperation({ doc, op }, place, edited, wanted)!
    // Second save, the way the dialog does it for protocols other than HTTP: the updated operation
    // first, then the protocol's own settings written into its extension with secrets replaced.
    const second = replaceOperationInText(
      first,
      ...([place.path, place.method] as const),
      withSettings(updated, `x-${protocol}`, editedSettings(author, place), { kept }),
    )
    // Without this, a change that never reached the document would pass the search for secrets
    // below.
    expect(second).not.toBe(first)
    // One search covers both saves: first-one, second-one and third-one share their ending, and
    // swordfish is the word that only the kept map marks as secret.
    expect(first + second).not.toMatch(/\w+-one|swordfish/)
    expect((await validateOpenApiDocument(second)).errors).toEqual([])

    const colleague = open(`${protocol}-colleague`, second)
    // Nobody has changed anything here.
    expect(editedSettings(colleague, place)).toEqual({})
    // The colleague supplies a value for each name that the document has in braces, tied to the
    // colleague's own document. An echoed secret then comes back as "mine", which the poll
    // accepts.
    const variables = namesInBraces(second).map((name) => ({
      id: name,
      name,
      value: 'mine',
      scope: 'environment' as const,
      enabled: true,
      serverId: homeOfDocument(`${protocol}-colleague`),
    }))
    useVariablesStore.setState({ variables })
    colleague.store.getState().setAuth((auth) => ({ ...auth, value: 'colleague' }))
    await colleague.start()
    expect(colleague.store.getState().error).toBe('')
    // For these two, start only opens the connection, and a message has to be sent before a reply
    // can be expected.
    if (protocol === 'websocket' || protocol === 'mcp') await colleague.sendMessage()
    await expect
      .poll(() => {
        // A reply arrives either as the body of the result or as incoming messages, depending on
        // the protocol, so both are searched. Outgoing messages are left out, or the request
        // itself would satisfy the check.
        const { result, messages } = colleague.store.getState()
        return [result?.body, ...messages.filter((each) => each.direction === 'in').map(({ data }) => data)]
      })
      .toSatisfy((said: unknown[]) => /hello|mine|Kim/.test(JSON.stringify(said)))
    expect(life.heard()).toBe(life.expected)
  },
)
