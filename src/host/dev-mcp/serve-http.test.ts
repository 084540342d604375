/*
 * Knocks at the HTTP server with wrong and right credentials, then reaches it through `passOn`, as
 * an agent does that can only start programs. Both tests send the same `initialize` message to a
 * server on this machine. For the second, the stdio transport is replaced by one that reads and
 * writes streams of the test, since the real ones belong to the test process.
 */
import { request } from 'node:http'
import { createInterface } from 'node:readline'
import { PassThrough } from 'node:stream'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import type { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { expect, test, vi } from 'vitest'
import { passOn } from './pass-on'
import { serveHttp } from './serve-http'

// What an agent writes to the program that it has started, and what it reads of it.
const { stdin, stdout } = vi.hoisted(() => ({ stdin: [] as PassThrough[], stdout: [] as PassThrough[] }))
// Vitest moves this call above the imports, so the arrays that it uses have to come from
// `vi.hoisted`.
vi.mock('@modelcontextprotocol/sdk/server/stdio.js', async (original) => {
  const real = await original<{ StdioServerTransport: typeof StdioServerTransport }>()
  return {
    StdioServerTransport: class extends real.StdioServerTransport {
      constructor() {
        // The first streams are looked up when a transport is made, so a test can exchange them
        // before the next one.
        super(stdin[0], stdout[0])
      }
    },
  }
})

const token = 'k2Nb7mWq4RjT-x9Lc5'
const ours = { authorization: `Bearer ${token}` }

const begin = {
  jsonrpc: '2.0',
  id: 1,
  method: 'initialize',
  params: { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'agent', version: '1' } },
}

test('only a client that shows the whole token, and no web page, gets a server', async () => {
  const createServer = vi.fn(() => new Server({ name: 'pets', version: '1' }, { capabilities: {} }))
  const address = await serveHttp(createServer, 0, token)
  const knock = (headers: Record<string, string>, { query = '', method = 'POST' } = {}) =>
    new Promise((resolve, reject) => {
      const all = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' }
      // Without an agent no connection is reused; `resume` discards the body, as only the status
      // matters.
      request(address + query, { method, agent: false, headers: { ...all, ...headers } }, (response) => {
        response.resume()
        resolve(response.statusCode)
      })
        .on('error', reject)
        .end(JSON.stringify(begin))
    })

  const shown = ['', 'Bearer', 'Bearer ', 'Bearer undefined', token, `Basic ${btoa(`:${token}`)}`]
  // Each is sent after "Bearer ": a character short, one too many, the wrong case, and the right
  // header behind another. The header is compared as a whole, so all of them fail.
  const nearly = [token.slice(0, -1), `${token}x`, token.toLowerCase(), `x, Bearer ${token}`]
  for (const authorization of [...shown, ...nearly.map((each) => `Bearer ${each}`)])
    expect(await knock({ authorization }), authorization).toBe(401)
  expect(await knock({}), 'none at all').toBe(401)
  // The right token in a cookie or in the query counts for nothing.
  expect(await knock({ cookie: `token=${token}` }, { query: `?token=${token}` }), 'elsewhere').toBe(401)
  // The token is checked before the method: without it these get 401, not the 405 that would
  // follow.
  for (const method of ['GET', 'DELETE', 'OPTIONS']) expect(await knock({}, { method }), method).toBe(401)

  // A page may have found out the token, or bear a name that leads to this machine.
  for (const origin of ['https://evil.example', 'null', new URL(address).origin])
    expect(await knock({ ...ours, origin }), origin).toBe(403)
  // The token is right here, so the host alone decides. Two of the names begin like a local one,
  // and the pattern must match to the end.
  for (const host of ['evil.example', 'localhost.evil.example', '127.0.0.1.evil.example:80'])
    expect(await knock({ ...ours, host }), host).toBe(403)
  // A refusal comes before any MCP server is made.
  expect(createServer).not.toHaveBeenCalled()

  // The same message passes with the token alone, so its form was not what failed above.
  expect(await knock(ours)).toBe(200)
  expect(createServer).toHaveBeenCalledOnce()
})

test('an agent that only starts programs reaches the server, and is told where there is none', async () => {
  stdin.push(new PassThrough())
  stdout.push(new PassThrough())
  const createServer = () => new Server({ name: 'pets', version: '1' }, { capabilities: {} })
  const address = await serveHttp(createServer, 0, token)
  const lines: string[] = []
  createInterface(stdout[0]!).on('line', (line) => lines.push(line))
  const ask = async () => {
    stdin[0]!.write(`${JSON.stringify(begin)}\n`)
    await vi.waitFor(() => expect(lines).toHaveLength(1), 10_000)
    // Taking the line out leaves the list empty, so that the next question can wait for one line
    // again.
    return JSON.parse(lines.pop()!)
  }
  await passOn(address, token)
  expect(await ask()).toMatchObject({ id: 1, result: { serverInfo: { name: 'pets' } } })

  // The first transport still listens to the old stream and would answer as well. The output
  // stays, because `lines` is fed from it.
  stdin[0] = new PassThrough()
  // With a wrong token the agent still gets an answer to its request, with the same id, instead of
  // silence.
  await passOn(address, 'another')
  expect(await ask()).toMatchObject({ id: 1, error: { message: expect.stringContaining('does not answer') } })
})
