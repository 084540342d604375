// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { useAiBackend } from '../ai/ai-backend'
import { isRunning } from '../chat/conversation/conversation-state'
import { useConversationStore } from '../chat/history/conversation-store'
import { useDatabaseConnectionStore } from '../datamodel/connections/database-connection-store'
import { storeAuth } from '../documents/requests/auth-storage'
import { useDocumentStore } from '../documents/use-document-store'
import { useVariablesStore } from '../documents/variables/variables-store'
import { openConversation } from './live-conversation'

/** Each is typed once, in a place of its own. */
const secrets = {
  server: 'hunter22x',
  serverVariable: 'u4Hg6tFc9XzV',
  headerExample: 'k2Nb7mWq4RjT',
  command: 'q7Rt9vBx2LmZ',
  answerExample: 'tok_5eed1234c0ffee',
  protocolHeader: 'w8Yk3nPd5JsQ',
  defaultPassword: 'Tr0ub4dor&3',
  cookieExample: 's3ss10nOfAna',
  queryExample: 'c0ffee5eed77',
  markedVariable: 'zebra/cr0ssing 7',
  namedVariable: 'n4medByItsName',
  signInVariable: 'st4ffOnly9f8e',
  calledVariable: 'b4sicAuthValue',
  environment: 'st4gingPassw0rd',
  bearer: 'SEC14aaaabbbb',
  basic: 'it\'s "4" secret',
  clientSecret: 'cl13nt-s3cret-x',
  databaseRow: 'd4tab4seRow11',
  renamedColumn: 'ren4med-c0lumn',
  databaseSetting: 'm41lRelayPw_9',
  randomVariable: 'x7Kq2vN9pL4m',
  said: 'ghp_16C7e42F292c6912E7710c838347Ae178B4a',
  saidAlone: 'vG5kTz8qWn3Hb6Lc',
}

const document = `openapi: 3.1.0
info:
  title: Shop
  version: "1"
  description: 'Try: curl -u ana:${secrets.command} https://api.example.com'
servers:
  - url: https://ana:${secrets.server}@api.example.com
  - url: https://{token}.example.com
    variables: { token: { default: ${secrets.serverVariable} } }
paths:
  /orders:
    post:
      summary: Create an order
      x-websocket: { url: wss://live.example.com, headers: { Authorization: Bearer ${secrets.protocolHeader} } }
      parameters:
        - { name: X-Api-Key, in: header, schema: { type: string }, example: ${secrets.headerExample} }
        - { name: visit, in: cookie, schema: { type: string }, example: ${secrets.cookieExample} }
        - { name: appid, in: query, schema: { type: string }, example: ${secrets.queryExample} }
      requestBody: { content: { application/json: { schema: { $ref: '#/components/schemas/User' } } } }
      responses:
        200:
          description: Made
          content: { application/json: { example: { session: { token: ${secrets.answerExample} } } } }
components:
  schemas:
    User:
      type: object
      properties:
        id: { type: integer }
        name: { type: string, example: ana }
        password: { type: string, example: ${secrets.defaultPassword} }
        memo: { type: string, example: 'in with ${secrets.defaultPassword}' }
`

const ref = 'POST /orders'
const select = (sql: string) => ({ tool: 'database.runSelect', args: { profileId: 'd', sql } })
const rounds = [
  [
    { tool: 'spec.overview' },
    { tool: 'spec.listOperations' },
    { tool: 'spec.getOperation', args: { ref } },
    { tool: 'spec.getSchema', args: { name: 'User' } },
    { tool: 'clientcode.generate', args: { ref, language: 'python', client: 'requests' } },
    { tool: 'clientcode.generate', args: { ref, language: 'shell', client: 'curl' } },
  ],
  [
    { tool: 'env.listServers' },
    { tool: 'env.listVariables' },
    { tool: 'database.listProfiles' },
    select('SELECT id, password AS p FROM users'),
    { tool: 'datamodel.deploymentScript', args: { sampleRows: 3 } },
    { tool: 'app.getSettings' },
  ],
  [{ tool: 'datamodel.reconcile' }, { tool: 'datamodel.report' }],
]

const bodies: string[] = []

function serveHost() {
  const replies = [...rounds.map((toolCalls) => ({ message: '', toolCalls })), { message: 'Done.' }]
  const request = async ({ url, body }: { url: string; body: string }) => {
    if (!url.endsWith('/chat/completions'))
      return { success: true, status: 404, statusText: '', bodyText: '' }
    bodies.push(body)
    const content = JSON.stringify({ cards: [], ...replies.shift() })
    const bodyText = JSON.stringify({ choices: [{ message: { content }, finish_reason: 'stop' }] })
    return { success: true, status: 200, statusText: '', bodyText }
  }
  const rows = [{ id: 1, p: secrets.renamedColumn }]
  const setting = { name: 'smtp_password', value: secrets.databaseSetting }
  const users = [{ id: 1, password: secrets.databaseRow, note: `had ${secrets.databaseRow}`, ...setting }]
  const columns = ['id', 'password', 'note'].map((name) => ({ name, dataType: 'text', nullable: true }))
  const profile = { id: 'd', name: 'Shop', dialect: 'mysql', host: 'db.example.com' }
  const api = {
    listProfiles: async () => ({ success: true, profiles: [profile] }),
    listTables: async () => ({ success: true, tables: [{ name: 'users' }] }),
    tableColumns: async () => ({ success: true, columns }),
    listForeignKeys: async () => ({ success: true, foreignKeys: [] }),
    listIndexes: async () => ({ success: true, indexes: [] }),
    tableSample: async () => ({ success: true, rows: users }),
    query: async () => ({
      success: true,
      rows,
      columnsOut: ['id', 'p'],
      secretColumns: ['p'],
      rowCount: 1,
      capped: 200,
    }),
  }
  Object.assign(window, { aiChatApi: { request, cancel: async () => ({ success: true }) }, databaseApi: api })
}

/** How a secret may be written, whatever our own search for it knows. */
const writings = (secret: string): string[] => [
  secret,
  JSON.stringify(secret).slice(1, -1),
  JSON.stringify(JSON.stringify(secret).slice(1, -1)).slice(1, -1),
  encodeURIComponent(secret),
  ...[0, 1, 2].map((at) => btoa(`${'x'.repeat(at)}${secret}`).slice(4, Math.floor((secret.length * 4) / 3))),
]

test('many secrets, typed once each, reach no model through any tool', async () => {
  serveHost()
  useAiBackend.setState({ backend: { kind: 'own', address: 'http://a.test', model: 'm', hasKey: false } })
  useDocumentStore.setState({
    documents: [
      { id: 'shop', name: 'Shop', value: document, path: null, hash: null, dirty: false, closed: false },
    ],
    activeId: 'shop',
  })
  const variable = (name: string, value: string, secret = false) => ({
    id: name,
    name,
    value,
    secret,
    scope: 'globals' as const,
    enabled: true,
  })
  useVariablesStore.setState({
    servers: [{ id: 's', name: 'Staging', url: `https://ana:${secrets.environment}@staging.example.com` }],
    activeServerId: 's',
    variables: [
      variable('region', 'eu-west'),
      variable('door', secrets.markedVariable, true),
      variable('apiToken', secrets.namedVariable),
      variable('staff', secrets.signInVariable),
      variable('basicAuth', secrets.calledVariable),
      variable('visit', secrets.randomVariable),
      variable(
        'copy',
        `in with ${secrets.signInVariable}, ${secrets.markedVariable} and ${secrets.randomVariable}`,
      ),
    ],
  })
  storeAuth('shop:/orders:post', { type: 'bearer', token: '{{staff}}' })
  storeAuth('shop:/orders:get', { type: 'bearer', token: secrets.bearer })
  storeAuth('shop:/me:get', { type: 'basic', username: 'ana', password: secrets.basic })
  storeAuth('shop:/me:post', {
    type: 'oauth2',
    oauth2: { grantType: 'client_credentials', clientId: 'shop', clientSecret: secrets.clientSecret },
  })
  await useDatabaseConnectionStore.getState().hydrate()
  await useDatabaseConnectionStore.getState().connect('d')
  useDatabaseConnectionStore.setState({ aiContextEnabled: true })

  const id = useConversationStore.getState().create('shop')
  const conversation = openConversation('shop', id)
  await vi.waitFor(() => expect(conversation.store.getState().history).not.toBe('reading'))
  // People say more than they should.
  const said = `Use ${secrets.saidAlone}, ${secrets.said}, ${secrets.bearer}, ana:${secrets.basic} and Basic ${btoa(`ana:${secrets.basic}`)}, please: what does ${ref} need?`
  conversation.sendPrepared(said)
  await vi.waitFor(() => expect(bodies).toHaveLength(rounds.length + 1), 20_000)
  await vi.waitFor(() => expect(isRunning(conversation.store.getState())).toBe(false))

  const found = Object.entries(secrets).flatMap(([name, secret]) =>
    bodies.flatMap((body, request) =>
      writings(secret)
        .filter((written) => body.includes(written))
        .map((written) => {
          const at = body.indexOf(written)
          return `${name} in request ${request}: …${body.slice(Math.max(0, at - 80), at + written.length + 20)}`
        }),
    ),
  )
  expect(found).toEqual([])
  // What it needs is there.
  const last = bodies.at(-1)!
  for (const told of ['eu-west', 'Create an order', 'CREATE TABLE', 'import requests', 'db.example.com']) {
    expect(last).toContain(told)
  }
})
