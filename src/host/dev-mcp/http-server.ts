import { type ChildProcess, fork } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { errorText } from '../../base/error-text'
import { tokenVariable } from '../../bridge/agent-servers'
import type { DevMcpHttpStatus, HttpStartOptions } from '../../bridge/services/dev-mcp'
import { lendMocks, type MockKeeper } from '../mock/mock-line'
import { readIfThere } from '../read-if-there'
import { openVault } from '../vault'
import { writeWhole } from '../write-whole'

/** The MCP server for agents that come over HTTP: a process of its own, since a document can keep it busy. */
export class HttpServer {
  #process: ChildProcess | undefined
  status: DevMcpHttpStatus = { running: false }
  readonly #lastStart: string

  /** @param folder the user's data, where the token stays: agents keep it in their configurations */
  constructor(
    private readonly program: string,
    private readonly folder: string,
    private readonly mocks: MockKeeper,
  ) {
    this.#lastStart = join(folder, 'dev-mcp-http.json')
  }

  async start({
    specPath,
    baseUrl = '',
    port = 3333,
    mockPort,
  }: HttpStartOptions): Promise<DevMcpHttpStatus> {
    await this.end()
    const token = await keptToken(this.folder)
    const args = ['http', '--spec', specPath, '--base-url', baseUrl, '--port', String(port)]
    if (mockPort !== undefined) args.push('--mock-port', String(mockPort))
    const child = fork(this.program, args, {
      env: { ...process.env, [tokenVariable]: token },
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
      serialization: 'advanced',
    })
    lendMocks(child, this.mocks)
    this.#process = child
    let complaint = ''
    child.stderr!.on('data', (data) => (complaint = (complaint + data).slice(-2000)))
    child.once('close', () => {
      if (this.#process === child) this.status = { running: false }
    })
    const url = await new Promise<string>((started, failed) => {
      child.once('message', (message: { url: string }) => started(message.url))
      child.once('error', failed)
      child.once('close', () => failed(new Error(complaint.trim() || 'The MCP server has ended.')))
    })
    this.status = { running: true, port, url, endpoint: new URL(url).pathname, token, specPath }
    await writeWhole(this.#lastStart, JSON.stringify({ specPath, baseUrl, port, mockPort }))
    return this.status
  }

  /** The server that ran when the program ended runs again. */
  async resume(): Promise<void> {
    try {
      const last = await readIfThere(this.#lastStart)
      if (last && !this.#process) await this.start(JSON.parse(last))
    } catch (error) {
      console.warn(`[agents] The MCP server could not be started again: ${errorText(error)}`)
    }
  }

  /** For good, until somebody starts it. */
  async stop(): Promise<DevMcpHttpStatus> {
    await rm(this.#lastStart, { force: true })
    return this.end()
  }

  /** Ends only when the port is free again. */
  async end(): Promise<DevMcpHttpStatus> {
    const running = this.#process
    this.#process = undefined
    this.status = { running: false }
    if (running?.exitCode === null && running.signalCode === null && running.kill())
      await once(running, 'exit')
    return this.status
  }
}

async function keptToken(folder: string): Promise<string> {
  const path = join(folder, 'dev-mcp.json')
  const vault = await openVault(folder)
  try {
    const stored = await readIfThere(path)
    if (stored !== null) return vault.unseal(JSON.parse(stored).token)
  } catch {
    // Damaged, or sealed with a key that is gone: nobody can know that token any more.
  }
  const token = randomBytes(24).toString('base64url')
  await writeWhole(path, JSON.stringify({ token: vault.seal(token) }))
  return token
}
