import { createServer } from 'node:net'
import type { MockOptions } from '../../../bridge/services/mock'
import { ownMember } from '../../../openapi/document'
import type { Tool } from '../tool'

const mockId = { type: 'string', description: 'The id that start_mock_server and list_mock_servers tell.' }

export const mockTools: Tool[] = [
  {
    name: 'start_mock_server',
    description:
      'Start a local server that answers for the API, from the examples of the document or its schemas. Chosen operations can fail or answer otherwise.',
    parameters: {
      port: { type: 'integer', minimum: 1, maximum: 65_535, description: 'A free one without it.' },
      basePath: {
        type: 'string',
        description: "The path before all others; without it that of the document's server.",
      },
      latencyMs: { type: 'integer', minimum: 0, maximum: 10_000, description: 'How long each answer waits.' },
      overrides: {
        type: 'object',
        description: 'Other answers, by operation as "METHOD /path".',
        additionalProperties: {
          type: 'object',
          properties: {
            status: { type: 'integer', minimum: 100, maximum: 599 },
            body: { type: 'string' },
            media: { type: 'string', description: 'The media type of the body; JSON without it.' },
          },
          additionalProperties: false,
        },
      },
    },
    effect: 'acts',
    async run(args, { specification, mocks, mockPort }) {
      const document = await specification.document()
      const title = ownMember(document.info, 'title')
      const port = mockPort !== undefined && (await isFree(mockPort)) ? mockPort : undefined
      const options = { port, documentName: typeof title === 'string' ? title : '', ...args } as MockOptions
      const { routes, ...mock } = await mocks.start(document, options)
      return { ...mock, routes: routes.length }
    },
  },
  {
    name: 'stop_mock_server',
    description: 'Stop one mock server, or all of them. Their request logs go with them.',
    parameters: { mockId: { ...mockId, description: `${mockId.description} All of them without it.` } },
    effect: 'destroys',
    async run(args, { mocks }) {
      await mocks.stop(args.mockId as string | undefined)
      return { running: (await mocks.list()).length }
    },
  },
  {
    name: 'list_mock_servers',
    description:
      'Inspect the running mock servers: their addresses, their routes and how many requests they got.',
    parameters: {},
    effect: 'reads',
    run: async (_, { mocks }) =>
      (await mocks.list()).map(({ routes, ...mock }) => ({
        ...mock,
        routes: routes.map(({ method, path, status }) => `${method} ${path} -> ${status}`),
      })),
  },
  {
    name: 'get_mock_requests',
    description: 'Read the requests that a mock server received, secrets hidden. Can empty its log.',
    parameters: {
      mockId,
      limit: { type: 'integer', minimum: 1, description: 'How many of the last ones; 100 without it.' },
      clear: { type: 'boolean', description: 'Whether to empty the log after reading it.' },
    },
    required: ['mockId'],
    effect: 'destroys',
    async run({ mockId: id, ...options }, { mocks }) {
      const requests = await mocks.requests(id as string, options)
      return requests.map(({ timestamp, ...request }) => ({
        at: new Date(timestamp).toISOString(),
        ...request,
      }))
    },
  },
]

const isFree = (port: number): Promise<boolean> =>
  new Promise((done) => {
    const probe = createServer()
    probe.once('error', () => done(false))
    probe.listen(port, '127.0.0.1', () => probe.close(() => done(true)))
  })
