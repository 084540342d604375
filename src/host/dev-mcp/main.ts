/*
 * Reads the command line and then does one of three things: serves an MCP server over standard
 * input and output, serves it over HTTP, or relays an agent to a server that already runs.
 * Arguments and the document's path are checked before the engine, the mocks and the shared
 * context are built, so bad input ends in the catch at the bottom with nothing to clean up.
 * Handlers for ending are in place before either server starts.
 */
import { randomBytes } from 'node:crypto'
import { access } from 'node:fs/promises'
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { errorText } from '../../base/error-text'
import { tokenVariable } from '../../bridge/agent-servers'
import { typedBaseUrl } from '../../request/model/request-url'
import { dataFolder } from '../data-folder'
import { mocksAt } from '../mock/mock-line'
import { MockProcess } from '../mock/mock-process'
import { keepSecretsOutOfLog } from '../open-log'
import { RequestEngine } from '../protocol/request-engine'
import { createDevMcpServer } from './create-server'
import { Documentation } from './documentation'
import { passOn } from './pass-on'
import { serveHttp } from './serve-http'
import { Specification } from './specification'

const usage = `Usage: node main.js --spec FILE [--base-url URL]
       node main.js http --spec FILE [--base-url URL] [--port 3333]
       node main.js connect ADDRESS`

/** The program that agents start, and that the host starts when agents are to come over HTTP. */
async function main(): Promise<void> {
  const text = { type: 'string' } as const
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: { spec: text, 'base-url': text, port: text, 'mock-port': text, home: text },
  })
  const { spec, 'base-url': baseUrl = '', port = '3333', 'mock-port': mockPort } = values
  // Without positionals the entrance is "stdio"; "connect" followed by an address fills both.
  const [entrance = 'stdio', address] = positionals
  // The relay needs no document, so it leaves before --spec is asked for. "connect" without an
  // address falls through to the next check and gets the usage text.
  if (entrance === 'connect' && address) return passOn(address, process.env[tokenVariable] ?? '')
  if (!spec || !['stdio', 'http'].includes(entrance)) throw new Error(usage)
  // Told at once, not with the first request. A path alone is the document's own.
  if (!baseUrl.startsWith('/')) typedBaseUrl(baseUrl)
  const specification = new Specification(resolve(spec))
  // Rejects when the file can't be reached, so a mistyped path ends the program here and not at an
  // agent's first call.
  await access(specification.path)

  const engine = new RequestEngine()
  // Those of the program that has started us are seen by its user, and outlive us.
  const mocks = process.send ? mocksAt(process) : new MockProcess()
  const folder = dataFolder(values.home)
  // Created once and captured by createServer, so servers made by separate calls share the engine,
  // the mocks and the map of started mocks.
  const context = {
    specification,
    baseUrl,
    engine,
    mocks,
    folder,
    documentation: new Documentation(folder),
    startedMocks: new Map<string, () => void>(),
    mockPort: mockPort ? Number(mockPort) : undefined,
  }
  const createServer = () => createDevMcpServer(context)
  // A listener for SIGINT or SIGTERM replaces Node's own exit, so this has to exit itself.
  const end = () => {
    engine.end()
    process.exit()
  }
  // "disconnect" is no signal but the event of a closed channel to the parent: a forked server
  // thus ends with the program that started it.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect'] as const) process.once(signal, end)

  if (entrance === 'stdio') {
    process.stdin.once('end', end)
    await createServer().connect(new StdioServerTransport())
    return
  }
  const given = process.env[tokenVariable]
  // An empty variable counts as none, hence || and not ??. The 24 random bytes make 32 characters.
  const token = given || randomBytes(24).toString('base64url')
  // The address goes out only after this resolves: a parent takes the message as the sign that the
  // server has started.
  const url = await serveHttp(createServer, Number(port), token)
  if (process.send) process.send({ url })
  else
    console.log(
      `The MCP server is at ${url}\n${given ? '' : `Bearer token: ${token}\n`}Press Ctrl+C to stop it.`,
    )
}

keepSecretsOutOfLog()
main().catch((error) => {
  // Standard output belongs to the protocol.
  console.error(errorText(error))
  process.exit(1)
})
