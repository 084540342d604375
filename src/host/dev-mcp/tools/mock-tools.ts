/*
 * Lets an agent start, stop and list mock servers and read the requests they got. The servers
 * themselves belong to the mocks of the context, which the user's own are in too. What an agent
 * has started is noted in startedMocks, from the mock's id to the function that ends its following
 * of the document. That map decides what "all" means when stopping and who is told as the starter,
 * so starting and stopping must both keep it up to date.
 */
import { createServer } from 'node:net'
import { clipped } from '../../../base/clipped'
import type { MockOptions } from '../../../bridge/services/mock'
import { ownMember } from '../../../openapi/document'
import { fromParameter, pageOf } from '../answer-size'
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
    async run(args, { specification, mocks, startedMocks, mockPort }) {
      const document = await specification.document()
      const title = ownMember(document.info, 'title')
      // The preferred port is used only if nothing listens there; otherwise it is left undefined,
      // and the start goes on without it.
      const port = mockPort !== undefined && (await isFree(mockPort)) ? mockPort : undefined
      const documentId = specification.path
      const documentName = typeof title === 'string' ? title : ''
      // The arguments come last, so the agent's choice wins: with a preferred port of 4010 and a
      // call for 5000 it is 5000.
      const options = { port, documentId, documentName, ...args } as MockOptions
      const { routes, ...mock } = await mocks.start(document, options)
      // When the document changes, the running mock gets the new one under the same documentId.
      // Without this it would go on answering for the API as it was at the start.
      const unfollow = specification.follow(async () =>
        mocks.update(documentId, await specification.document()),
      )
      startedMocks.set(mock.id, unfollow)
      return { ...mock, routes: routes.length }
    },
  },
  {
    name: 'stop_mock_server',
    description:
      "Stop one mock server, or all that agents have started. Their request logs go with them. The user's own stop only by their id.",
    parameters: {
      mockId: { ...mockId, description: `${mockId.description} Without it, all that agents have started.` },
    },
    effect: 'destroys',
    async run({ mockId }, { mocks, startedMocks }) {
      // Read once before the loop, to tell which of the agents' mocks still run.
      const running = (await mocks.list()).map(({ id }) => id)
      for (const id of mockId === undefined ? [...startedMocks.keys()] : [String(mockId)]) {
        // A mock of the user has no entry, hence the optional call. Ending the following first
        // keeps a change of the document from updating a mock that is about to stop.
        startedMocks.get(id)?.()
        startedMocks.delete(id)
        // The user may have stopped it.
        if (mockId !== undefined || running.includes(id)) await mocks.stop(id)
      }
      return { running: (await mocks.list()).length }
    },
  },
  {
    name: 'list_mock_servers',
    description:
      'Inspect the running mock servers: whose they are, their addresses and how many requests they got. Name one to get its routes.',
    parameters: { mockId, from: fromParameter },
    effect: 'reads',
    async run({ mockId: id, from }, { mocks, startedMocks }) {
      const running = await mocks.list()
      // It has the order of the running mocks, so one index serves both lists further down. Routes
      // are only counted here, as they would make the list long.
      const listed = running.map(({ routes, ...mock }) => ({
        ...mock,
        startedBy: startedMocks.has(mock.id) ? 'agent' : 'user',
        routes: routes.length,
      }))
      if (id === undefined) return pageOf(listed, from)
      const at = running.findIndex((mock) => mock.id === id)
      if (at < 0) throw new Error('This mock server has stopped.')
      const routes = running[at]!.routes.map(({ method, path, status }) => `${method} ${path} -> ${status}`)
      return { ...listed[at], routes: pageOf(routes, from) }
    },
  },
  {
    name: 'get_mock_requests',
    description:
      'Read the requests that a mock server received, the last ones first, secrets hidden. Can empty its log.',
    parameters: {
      mockId,
      query: { type: 'string', description: 'Only requests whose method and path hold this text.' },
      limit: {
        type: 'integer',
        minimum: 1,
        description: 'How many; 100 without it. Of one alone, all of its body.',
      },
      from: fromParameter,
      clear: { type: 'boolean', description: 'Whether to empty the log once this answer reaches its end.' },
    },
    required: ['mockId'],
    effect: 'destroys',
    async run({ mockId: id, query = '', limit = 100, from, clear }, { mocks }) {
      // The whole log is fetched, because the query and the order are applied here. With the
      // agent's limit at this place, a search would miss matches outside of that many requests.
      const all = await mocks.requests(id as string, { limit: Number.MAX_SAFE_INTEGER })
      // The query is matched against method and path together, with upper and lower case told
      // apart: "GET /pets" finds "GET /pets/7". The filter makes a new array, so reversing it
      // leaves the log's own order alone.
      const found = all
        .filter(({ method, path }) => `${method} ${path}`.includes(String(query)))
        .reverse()
        .map(({ timestamp, path, body, problems = [], ...request }) => ({
          at: new Date(timestamp).toISOString(),
          ...request,
          ...(problems.length > 0 && { notAsDocumented: problems }),
          path: clipped(path, 1000),
          ...(body !== undefined && { body: limit === 1 ? body : clipped(body, 500) }),
        }))
      // Here the limit is the size of a page and not of the search: with 250 matches and a limit
      // of 100 there is a next page, and the log is not emptied yet.
      const { items, ...page } = pageOf(found, from, { most: Number(limit) })
      // What did not fit is still to be read.
      const isCleared = clear === true && page.next === undefined
      if (isCleared) await mocks.requests(id as string, { clear: true })
      // When clearing was asked for, the answer says whether it happened, so the agent knows to
      // read on if it did not.
      return { ...page, requests: items, ...(clear === true && { cleared: isCleared }) }
    },
  },
]

const isFree = (port: number): Promise<boolean> =>
  new Promise((done) => {
    // Listening is the test itself: a port in use raises an error and gives false. True is told
    // only after the probe has closed, or it would still hold the port when the mock wants it.
    const probe = createServer()
    probe.once('error', () => done(false))
    probe.listen(port, '127.0.0.1', () => probe.close(() => done(true)))
  })
