/*
 * Runs scenarios against real servers for each protocol, started on this machine for the length of
 * one test. The operations carry extensions such as `x-grpc` or `x-mcp`, which tell the engine how
 * to speak to them, and the steps look the same for all. The tests cover a value handed from step
 * to step, the choice of the server, refusals that a protocol puts into its answer, and the
 * permission to start a program. They share one engine, while the scenarios are opened anew in
 * each test.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startAgent } from '../../../e2e/servers/a2a'
import { startGraphqlServer } from '../../../e2e/servers/graphql'
import { startGrpcServer } from '../../../e2e/servers/grpc'
import { mcpProgram, startMcpServer } from '../../../e2e/servers/mcp'
import { startWebSocketServer } from '../../../e2e/servers/websocket'
import { RunnerDefaults } from '../../request/model/runner-settings'
import type { ScenarioRequest } from '../../scenario/model/plan/scenario-plan'
import { useEngine } from '../protocol/test/engine-for-tests'
import { serve } from '../protocol/test/servers'
import { openScenarios } from './test/open-scenarios'

const engine = useEngine()

/**
 * Takes the promise of a server, so that closing is arranged as soon as it is up. A test that
 * fails halfway still leaves none of them running.
 */
const started = async <Server extends { close(): unknown }>(starting: Promise<Server>): Promise<Server> => {
  const server = await starting
  onTestFinished(() => void server.close())
  return server
}
/**
 * The expected value may hold placeholders itself: `{{name}}` is filled in before it is compared,
 * so with `Tom` extracted the answer must say `Tom`.
 */
const equals = (path: string, expected: unknown): ScenarioRequest['assertions'] => [
  { name: `Value at ${path}`, assert: 'jsonPath', path, equals: expected },
]

test('one scenario speaks all seven protocols, and hands a value through them', async () => {
  // Serves the first two steps: `/name` gives the value that all is about, and any other path
  // gives a stream of events.
  const http = await serve((request, response) => {
    if (request.url === '/name') return response.end('{"name":"Tom"}')
    // Node hands out header names in lower case, so the `X-Name` of the step is read as `x-name`.
    // Its value comes back in each event, which shows that the placeholder was filled in before
    // sending.
    response.setHeader('Content-Type', 'text/event-stream')
    // It never ends by itself, but says as much as anybody wants to hear.
    response.write(`data: ${request.headers['x-name']}\n\n`.repeat(RunnerDefaults.maxEvents))
  })
  const graphql = await started(startGraphqlServer())
  const socket = await started(startWebSocketServer())
  const grpc = await started(startGrpcServer())
  const mcp = await started(startMcpServer())
  const agent = await started(startAgent())
  const rpc = { jsonrpc: '2.0', id: 1, method: 'SendMessage' }
  // The placeholder sits deep inside a list of the body, so filling in has to reach nested values
  // as well.
  const message = { messageId: '1', role: 'ROLE_USER', parts: [{ text: '{{name}}' }] }

  const { run, story } = openScenarios(engine)
  // The first step extracts `Tom` from the answer, and the later ones send it on in a header, in
  // GraphQL variables, as a socket message, in a gRPC message and inside an agent's message; the
  // MCP step only lists tools. The GraphQL value has quotes around its 2 on purpose: pasted into
  // JSON text without escaping, `Tom "2"` would break the body. The token in its header is needed
  // too, since that server refuses requests without one.
  const report = await run(
    {
      'GET /name': {},
      'GET /events': { responses: { 200: { content: { 'text/event-stream': {} } } } },
      'POST /graphql': { 'x-graphql': { endpoint: graphql.endpoint } },
      'GET /socket': { 'x-websocket': { url: socket.url } },
      'POST /grpc': { 'x-grpc': { address: grpc.address, service: 'shop.v1.Shop', method: 'GetPet' } },
      'POST /mcp': { 'x-mcp': { endpoint: mcp.endpoint } },
      'POST /a2a': { 'x-a2a': { endpoint: agent.endpoint, method: 'SendMessage' } },
    },
    {
      variables: { baseUrl: http },
      steps: [
        { ref: 'GET /name', request: { extract: [{ name: 'name', from: 'body', path: '$.name' }] } },
        {
          ref: 'GET /events',
          request: {
            values: { header: { 'X-Name': '{{name}}' } },
            assertions: [{ name: 'heard', assert: 'bodyContains', contains: 'data: {{name}}' }],
          },
        },
        {
          ref: 'POST /graphql',
          request: {
            values: {
              header: { 'x-token': 't' },
              body: {
                query: 'mutation($n: String!) { rename(pet: 1, name: $n) { name } }',
                variables: { n: '{{name}} "2"' },
              },
            },
            assertions: equals('$.data.rename.name', '{{name}} "2"'),
          },
        },
        {
          ref: 'GET /socket',
          request: {
            values: { body: 'hi {{name}}' },
            assertions: [
              { name: 'echo', assert: 'bodyEquals', body: 'hi Tom' },
              // The silence after the answer is ours.
              { name: 'soon', assert: 'responseTime', max: 450 },
            ],
          },
        },
        {
          ref: 'POST /grpc',
          request: { values: { body: { name: '{{name}}' } }, assertions: equals('$.petName', '{{name}}') },
        },
        {
          ref: 'POST /mcp',
          request: {
            values: { body: { method: 'tools/list' } },
            assertions: [{ name: 'tools', assert: 'jsonPath', path: '$.tools[0].name' }],
          },
        },
        {
          ref: 'POST /a2a',
          request: {
            values: { body: { ...rpc, params: { message } } },
            assertions: [{ name: 'answer', assert: 'bodyContains', contains: '{{name}} too' }],
          },
        },
      ],
    },
  )
  // Puts the error, or else the first assertion that did not pass, next to each status. When this
  // fails, the difference shows the reason and not only which step it was.
  expect(
    report.steps.map(({ ref, status, error, assertions }) => [
      ref,
      status,
      error ?? assertions?.find(({ passed }) => !passed),
    ]),
  ).toEqual(
    ['GET /name', 'GET /events', 'POST /graphql', 'GET /socket', 'POST /grpc', 'POST /mcp', 'POST /a2a'].map(
      (ref) => [ref, 'passed', undefined],
    ),
  )
  // Looks at the last event told to the window, which must agree with the report.
  expect(story().at(-1)).toBe('scenario:finish passed')
  // Every answer has a status, or a reader takes it for none.
  expect(report.steps.map(({ response }) => response!.status)).toEqual([200, 200, 200, 101, 200, 200, 200])
})

test('the server that was chosen gets the requests, whatever address the document names', async () => {
  const socket = await started(startWebSocketServer())
  const mcp = await started(startMcpServer())
  const agent = await started(startAgent())
  // Names ending in `.example` are reserved and lead to no server. A step that followed the
  // document instead of the chosen server would fail.
  const production = 'production.example'
  const message = { messageId: '1', role: 'ROLE_USER', parts: [{ text: 'hi' }] }
  const { run } = openScenarios(engine)
  const serverOf = (url: string) => new URL(url).origin.replace('ws', 'http')
  // The server is chosen in three ways: by an address in the step, by a variable in the step, and
  // by the run for the step that names none. Going on after a failure shows the outcome of each.
  const { steps } = await run(
    {
      'GET /socket': { 'x-websocket': { url: `wss://${production}/` } },
      'POST /mcp': { 'x-mcp': { endpoint: `https://${production}/mcp` } },
      'POST /a2a': { 'x-a2a': { endpoint: `https://${production}/`, method: 'SendMessage' } },
    },
    {
      stopOnFailure: false,
      steps: [
        { ref: 'GET /socket', request: { serverUrl: serverOf(socket.url), values: { body: 'hi' } } },
        { ref: 'POST /mcp', request: { serverUrl: '{{mcp}}', values: { body: { method: 'tools/list' } } } },
        {
          ref: 'POST /a2a',
          request: {
            values: { body: { jsonrpc: '2.0', id: 1, method: 'SendMessage', params: { message } } },
          },
        },
      ],
      variables: { mcp: serverOf(mcp.endpoint) },
    },
    { serverUrl: serverOf(agent.endpoint) },
  )
  expect(steps.map(({ status, error }) => [status, error])).toEqual(Array(3).fill(['passed', undefined]))
})

test('what a server refuses in the words of its protocol has not passed', async () => {
  const graphql = await started(startGraphqlServer())
  const grpc = await started(startGrpcServer())
  const { run } = openScenarios(engine)
  // The GraphQL step sends no token and the gRPC step no name. Both must run for the comparison
  // below, so the refusal of the first may not stop the scenario.
  const { steps } = await run(
    {
      'POST /graphql': { 'x-graphql': { endpoint: graphql.endpoint } },
      'POST /grpc': { 'x-grpc': { address: grpc.address, service: 'shop.v1.Shop', method: 'GetPet' } },
    },
    {
      stopOnFailure: false,
      steps: [
        {
          ref: 'POST /graphql',
          request: {
            values: { body: { query: '{ pets { name } }' } },
            assertions: [{ name: 'ok', assert: 'status', value: 200 }],
          },
        },
        { ref: 'POST /grpc', request: { values: { body: {} } } },
      ],
    },
  )
  // The GraphQL step asserts a status of 200, and yet `refused` is expected: the errors inside the
  // answer decide. The message begins with the protocol or with the name of the gRPC status.
  expect(steps.map(({ status, error }) => [status, error])).toEqual([
    ['refused', 'GraphQL: A token is needed.'],
    ['refused', 'INVALID_ARGUMENT: A pet needs a name.'],
  ])
})

test('a program that a document names starts only if the user allows it', async () => {
  const { run, allowPrograms } = openScenarios(engine)
  // Starts the MCP server as a child of the Node that runs the tests, so no other program has to
  // be installed.
  const operations = {
    'POST /mcp': { 'x-mcp': { transport: 'stdio', command: process.execPath, args: [mcpProgram] } },
  }
  const steps = [{ ref: 'POST /mcp', request: { values: { body: { method: 'tools/list' } } } }]
  // The same operations and steps run twice, and only the permission changes in between. The first
  // outcome is `error` and not `refused`, because the program was not started and no server has
  // answered.
  const refused = await run(operations, { steps })
  expect(refused.steps[0]).toMatchObject({
    status: 'error',
    error: expect.stringContaining('The STDIO policy does not allow'),
  })
  // Allows the very path that the document gives as its command.
  allowPrograms(process.execPath)
  const allowed = await run(operations, { steps })
  expect(allowed.steps[0]).toMatchObject({ status: 'passed', response: { status: 200 } })
})
