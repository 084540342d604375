/*
 * Drives MCP sessions from end to end through a test window, against HTTP servers on loopback
 * ports and against child processes of Node. `openWindow` gives a test its host, the host's folder
 * and helpers that speak for session 'one'. A policy file in that folder decides whether a local
 * program may start. The tests compare the answer to the window, the logged events and what the
 * server or process has seen, and they poll where the other side learns of something later.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isAlive } from '../../../../e2e/app'
import { mcpProgram, startMcpServer } from '../../../../e2e/servers/mcp'
import type { McpOpenOptions } from '../../../bridge/services/session'
import { parseMessage } from '../../../request/model/sending/parse-message'
import { hostForTests, windowOf } from '../../test/host-for-tests'
import { englishText } from '../../texts'
import { serveLiveProtocols } from '../serve-live-protocols'
import { connectMcp } from './connect-mcp'

function openWindow() {
  const { host, folder } = hostForTests()
  serveLiveProtocols(host)
  onTestFinished(async () => {
    await host.settle()
    await host.shutdown()
  })
  const window = windowOf(host)
  return {
    host,
    folder,
    ...window,
    // The options come last, so a test for a local program can replace the transport 'http' with
    // 'stdio'.
    open: (options: Partial<McpOpenOptions>) =>
      window.ask('session:open', { sessionId: 'one', kind: 'mcp', transport: 'http', ...options }),
    send: (message: unknown) => window.ask('session:send', { sessionId: 'one', message }),
    // Keeps only direction and data, so the expectations do not depend on the other fields of an
    // event.
    log: () => window.heard('session:event').map(({ direction, data }) => [direction, data]),
  }
}

test('an MCP server over HTTP: what is said, what is refused, and the end of the session', async () => {
  const server = await startMcpServer()
  onTestFinished(server.close)
  const { open, send, log, ask } = openWindow()
  expect(await open({ endpoint: server.endpoint, headers: { 'X-Token': 'abc' } })).toMatchObject({
    success: true,
  })
  expect(server.lastHeaders['x-token']).toBe('abc')
  // The handshake leaves no trace in the log, because `converse` wraps the transport only after
  // `connectMcp` is through.
  expect(log()).toEqual([])

  const request = { method: 'tools/call', params: { name: 'echo', arguments: { text: 'hi' } } }
  expect(await send(request)).toMatchObject({ success: true })
  const result = { content: [{ type: 'text', text: 'hi' }] }
  // The handshake used id 0, so the first request of the user has id 1. The server's notification
  // stands before the result because it came first.
  expect(log()).toEqual([
    ['out', { jsonrpc: '2.0', id: 1, ...request }],
    ['in', expect.objectContaining({ method: 'notifications/message' })],
    ['in', { jsonrpc: '2.0', id: 1, result }],
  ])

  // With an envelope of the user's own, too.
  expect(await send({ jsonrpc: '2.0', id: 'mine', method: 'pets/feed' })).toEqual({
    success: false,
    code: 'MCP_RPC_ERROR',
    error: 'Method not found',
    details: { code: -32601, message: 'Method not found' },
  })
  // The id 'mine' goes no further than `send`, which takes only method and params and counts on by
  // itself. This is therefore request 2.
  expect(log().at(-1)).toEqual([
    'in',
    { jsonrpc: '2.0', id: 2, error: { code: -32601, message: 'Method not found' } },
  ])

  const readNotes = { method: 'resources/read', params: { uri: 'memo://notes' } }
  expect(await ask('session:send', { sessionId: 'one', message: readNotes })).toMatchObject({
    result: { contents: [{ text: 'Milk' }] },
  })
  expect(server.sessions()).toBe(1)
  await ask('session:close', { sessionId: 'one' })
  // Closing makes `connectMcp` tell the server that the session is over. The close may be answered
  // before the server has dropped the session, hence the poll.
  await expect.poll(() => server.sessions()).toBe(0)
})

test('a server that refuses at the door says how', async () => {
  const door = createServer((_, response) => response.writeHead(401).end())
  await new Promise<void>((listening) => door.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void door.close())
  const endpoint = `http://127.0.0.1:${(door.address() as AddressInfo).port}/mcp`
  // The body is empty, so the message ends after the status text. With a body, a colon and the
  // start of its text would follow.
  expect((await openWindow().open({ endpoint })).error).toBe('The server answered HTTP 401 Unauthorized')
})

test('a call that is never answered ends in time, and its server hears of it; the next one is answered', async () => {
  const heard: string[] = []
  const server = createServer(async (request, response) => {
    // After the handshake the library asks by GET for a standing stream of events. It takes 405 to
    // mean that there is none, and goes on without it.
    if (request.method !== 'POST') return response.writeHead(405).end()
    const { id, method, params } = JSON.parse(await text(request))
    // A cancellation is noted with the id of the request it ends, such as 'notifications/cancelled
    // 1'.
    if (method) heard.push([method, params?.requestId].filter(Boolean).join(' '))
    // Without an id it is a notification, and without a method it is the reply to a question of
    // this server. Neither gets an answer of its own.
    if (id === undefined || !method) return response.writeHead(202).end()
    // The response stays open, with neither headers nor an end, so only the client's own time
    // limit can finish this call.
    if (method === 'slow') return
    const greeting = {
      protocolVersion: params?.protocolVersion,
      capabilities: {},
      serverInfo: { name: 'S', version: '1' },
    }
    response.setHeader('Content-Type', 'text/event-stream')
    // `message` is spread last and can override the id. With `id: undefined`, JSON.stringify
    // leaves the field out, which turns the message into a notification.
    const say = (message: object) =>
      response.write(`data: ${JSON.stringify({ jsonrpc: '2.0', id, ...message })}\n\n`)
    // It asks something itself, and counts its questions as we do ours.
    if (method === 'quick') say({ method: 'roots/list' })
    const log = { method: 'notifications/message', params: { level: 'info', data: 'x'.repeat(800) } }
    if (method === 'chatty') for (let count = 0; count < 5; count++) say({ ...log, id: undefined })
    // A line that begins with a colon is a comment in an event stream. It carries no message, yet
    // its bytes count towards the limit.
    if (method === 'endless') response.write(`: ${'x'.repeat(1_000_000)}\n\n`)
    say({ result: method === 'initialize' ? greeting : { fine: true } })
    response.end()
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  const { open, send } = openWindow()
  // The first one loads its client, which may take longer on a busy machine.
  await open({ endpoint })
  expect(await open({ endpoint, timeoutMs: 2000 })).toMatchObject({ success: true })
  // Not awaited, so that this call, with id 1, is still open while the next one is sent and
  // answered.
  const slow = send({ method: 'slow' })
  // The server's own 'roots/list' bears the same id as this request. Messages with a method go to
  // the library, so only the result settles the call.
  expect(await send({ method: 'quick' })).toMatchObject({ success: true, result: { fine: true } })
  expect(await slow).toMatchObject({ success: false, error: expect.stringContaining('2000 ms') })
  // The timer sends the cancellation without waiting for it, so it may reach the server after the
  // caller has its error.
  await expect.poll(() => heard.at(-1)).toBe('notifications/cancelled 1')
  expect(await send({ method: 'quick' })).toMatchObject({ success: true })

  // The limit is that of one message.
  await open({ endpoint, maxResponseSize: 2000, timeoutMs: 1000 })
  // Five notifications of more than 800 bytes each exceed 2000 together, but `limited` begins its
  // count anew after a line end.
  expect(await send({ method: 'chatty' })).toMatchObject({ success: true, result: { fine: true } })
  // A million bytes without a line end pass the limit of 2000, and the result behind them does not
  // get through.
  expect(await send({ method: 'endless' })).toMatchObject({ success: false })
})

test('what was closed while it was made ready starts no program', async () => {
  const start = vi.fn()
  // The handshake would call `start` on the transport, so the signal has to be checked before it.
  // The transport needs no other method here.
  await expect(connectMcp({ start } as never, AbortSignal.abort())).rejects.toThrow()
  expect(start).not.toHaveBeenCalled()
})

/** Says the number that it was told, digit by digit. */
function countingServer(line: string): string {
  // The source of this function is pasted into the local programs of later tests, so it may use
  // nothing from this module.
  const { id, method, params } = JSON.parse(line)
  // A notification gets the empty string, which the HTTP server below turns into a 202 without a
  // body.
  if (id === undefined) return ''
  const { protocolVersion } = params
  const greeting = { protocolVersion, capabilities: {}, serverInfo: { name: 'Counter', version: '1' } }
  // The digits are taken from the raw line. Through JSON.parse, 12345678901234567890 would come
  // out as 12345678901234567000. Any method but 'initialize' must therefore bring an "n" in its
  // text.
  const result = method === 'initialize' ? JSON.stringify(greeting) : `{"n":${/"n":(\d+)/.exec(line)![1]}}`
  return `{"jsonrpc":"2.0","id":${id},"result":${result}}`
}

test('numbers keep all their digits both ways, over HTTP and with a local program', async () => {
  const server = createServer(async (request, response) => {
    let heard = ''
    for await (const chunk of request) heard += chunk
    const said = heard && countingServer(heard)
    response.writeHead(said ? 200 : 202, { 'Content-Type': 'text/event-stream' })
    // The id of an event is no JSON, and `withHeldIntegers` passes such lines on untouched. This
    // one is a large number, to show that it does no harm there.
    response.end(said && `id: 98765432109876543210\ndata: ${said}\n\n`)
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void server.close())
  const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  // Over stdio each message is one line, so readline hands the function exactly one message at a
  // time.
  const program = `${countingServer}; const say = (line) => console.log(countingServer(line))
    require('readline').createInterface(process.stdin).on('line', say)`
  const local = { transport: 'stdio' as const, command: process.execPath, args: ['-e', program] }

  for (const way of [{ endpoint }, local]) {
    const { folder, open, send, log } = openWindow()
    // Only the local program needs the policy; over HTTP it is not consulted.
    const policy = { enabled: true, allowCommands: [process.execPath] }
    writeFileSync(join(folder, 'stdio-policy.json'), JSON.stringify(policy))
    expect(await open(way)).toMatchObject({ success: true })
    // The message starts as text, because a number literal in this test would have lost its last
    // digits before it was sent.
    const typed = '{"method":"count","params":{"n":12345678901234567890}}'
    // The result is text and not an object, since `asSaid` gives the JSON itself when a number in
    // it would not fit.
    expect(await send(parseMessage(typed, 'mcp', englishText))).toEqual({
      success: true,
      result: '{"n":12345678901234567890}',
    })
    const written = expect.stringContaining('"n":12345678901234567890')
    expect(log()).toEqual([
      ['out', written],
      ['in', written],
    ])
  }
})

test('a long answer of a local program arrives whole, also behind another message', async () => {
  const { folder, open, send } = openWindow()
  const policy = { enabled: true, allowCommands: [process.execPath] }
  writeFileSync(join(folder, 'stdio-policy.json'), JSON.stringify(policy))
  // It comes in pieces of 64 KB, which end within a letter.
  const program = `${countingServer}; const text = '€'.repeat(100_000)
    const log = '{"jsonrpc":"2.0","method":"notifications/message","params":{"level":"info","data":"x"}}'
    require('readline').createInterface(process.stdin).on('line', (line) =>
      console.log(log + '\\n' + countingServer(line).replace('"n":', '"text":"' + text + '","n":')))`
  // A '€' takes three bytes, so the text alone has 300,000 and needs several pieces. The reply to
  // the handshake has no "n" and stays short, apart from the log line before it.
  const local = { transport: 'stdio' as const, command: process.execPath, args: ['-e', program] }
  expect(await open({ ...local, timeoutMs: 5000 })).toMatchObject({ success: true })
  // The second round shows that nothing of the first answer was left over to spoil the next one.
  for (const n of [1, 2]) {
    const { result } = await send({ method: 'count', params: { n } })
    expect(result).toEqual({ text: '€'.repeat(100_000), n })
  }
})

test('a server offers its capabilities without a session, also when it fails to list some', async () => {
  const server = await startMcpServer()
  onTestFinished(server.close)
  const { ask } = openWindow()
  // No session is opened first: discovery makes a connection of its own and ends it.
  const { discovery } = await ask('protocol:discover', {
    protocol: 'mcp',
    endpoint: server.endpoint,
  })
  const text = { type: 'string', minLength: 1 }
  // The list of prompts fails and leaves only a warning, while the entries of the other lists are
  // all there. The template 'note' is of kind 'resource' as well.
  expect(discovery).toMatchObject({
    serverInfo: { name: 'Echo', version: '1.2.3' },
    protocolVersion: expect.stringMatching(/^\d{4}-/),
    capabilities: [
      { kind: 'tool', name: 'echo', title: 'Echo', inputSchema: { properties: { text, after: {} } } },
      { kind: 'tool', name: 'fail' },
      { kind: 'resource', name: 'notes', uri: 'memo://notes' },
      { kind: 'resource', name: 'note', uriTemplate: 'memo://notes/{id}' },
    ],
    warnings: [expect.stringContaining('No prompts today')],
  })
  // What a schema refers to has been put in its place, so each one can be read without the
  // document around it.
  expect(JSON.stringify(discovery)).not.toContain('$ref')
})

test('a local program starts only as the policy allows', async () => {
  const { folder, open, ask } = openWindow()
  // Each call replaces the whole file. The policy is looked up again for each local program, so
  // the next `open` already follows the new one.
  const allow = (policy: object) => writeFileSync(join(folder, 'stdio-policy.json'), JSON.stringify(policy))
  const wanted = { transport: 'stdio' as const, command: process.execPath, args: [mcpProgram] }
  // Gives the reason for a refusal, or undefined when the program has started.
  const refused = async (options: Partial<McpOpenOptions> = {}) =>
    (await open({ ...wanted, ...options })).error

  const path = join(folder, 'stdio-policy.json')
  // With no policy written by this test, local programs are off, and the answer still names the
  // path where one belongs.
  expect(await ask('mcp:stdio-policy')).toMatchObject({ success: true, enabled: false, path })
  expect(await refused()).toBe(
    `The STDIO policy does not allow local programs. You can change it in ${path}.`,
  )

  allow({ allowCommands: [process.execPath] })
  expect(await refused(), 'nobody has switched them on').toContain('does not allow local programs')
  allow({ enabled: true, allowCommands: [process.execPath] })
  expect(await refused({ env: { NODE_OPTIONS: '--x' } })).toContain('the environment variable NODE_OPTIONS')
  expect(await refused({ cwd: folder }), 'no folder was named').toContain('the working directory')

  const inside = join(folder, 'inside')
  // This path begins with the very letters of the allowed folder but lies beside it, so comparing
  // the beginnings of the two texts would let it through.
  const alike = `${inside}-of-others`
  for (const each of [inside, alike]) mkdirSync(each)
  allow({ enabled: true, allowCommands: [process.execPath], allowEnv: ['TOKEN'], allowCwdRoots: [inside] })
  // The policy names Node by its full path, and the short name does not count as the same command.
  expect(await refused({ command: 'node' })).toContain('the command "node"')
  // One allowed variable does not bring in the others: TOKEN may pass, and the call is still
  // refused for NODE_OPTIONS.
  expect(await refused({ env: { TOKEN: 'a', NODE_OPTIONS: '--x' } })).toContain(
    'the environment variable NODE_OPTIONS',
  )
  // `join` resolves the dots at once, so this is the parent of the allowed folder.
  expect(await refused({ cwd: join(inside, '..') })).toContain('the working directory')
  for (const cwd of [homedir(), alike]) expect(await refused({ cwd }), cwd).toContain('the working directory')
  // Command, folder and variable are all on their lists now, and the program starts.
  expect(await refused({ cwd: inside, env: { TOKEN: 'a' } })).toBeUndefined()
})

test('a local program ends with its window, and all that it started', async () => {
  const { folder, open, ask, leave } = openWindow()
  writeFileSync(
    join(folder, 'stdio-policy.json'),
    JSON.stringify({ enabled: true, allowCommands: [process.execPath], allowEnv: ['TOKEN'] }),
  )
  await open({
    transport: 'stdio',
    command: process.execPath,
    args: [mcpProgram, '--with-child'],
    env: { TOKEN: 'abc' },
  })
  const message = { method: 'resources/read', params: { uri: 'process://child' } }
  const answer = await ask('session:send', { sessionId: 'one', message })
  const { contents } = answer.result as { contents: { text: string }[] }
  // The program reports the process id of the child it started, along with its own working
  // directory and the token it was given.
  const { child, cwd, token } = JSON.parse(contents[0]!.text)
  // Without a `cwd` the program runs in the home directory. The child must be alive here, or its
  // end below would prove nothing.
  expect({ cwd, token, lives: isAlive(child) }).toEqual({ cwd: homedir(), token: 'abc', lives: true })
  leave()
  // The child is a process of its own, which a signal to the program alone would not reach.
  // `killTree` ends the whole group.
  await expect.poll(() => isAlive(child)).toBe(false)
})

test('a program that fails says why, also to who waits for its answer', async () => {
  const { folder, open, send } = openWindow()
  writeFileSync(
    join(folder, 'stdio-policy.json'),
    JSON.stringify({ enabled: true, allowCommands: [process.execPath] }),
  )
  const program = ['-e', 'console.error("No database"); process.exit(3)']
  // The program ends before the handshake, so `openMcp` replaces the library's error with the exit
  // code and what was written to stderr.
  const { error } = await open({ transport: 'stdio', command: process.execPath, args: program })
  expect(error).toBe(`${process.execPath} has ended (code 3).\nNo database`)

  // Serves as usual until a line holds "die", so the handshake succeeds and the end falls in the
  // middle of a call.
  const later = `${countingServer}
    require('readline').createInterface(process.stdin).on('line', (line) =>
      line.includes('"die"') ? process.exit(4) : console.log(countingServer(line)))`
  const opened = { transport: 'stdio' as const, command: process.execPath, args: ['-e', later] }
  expect(await open(opened)).toMatchObject({ success: true })
  const said: (string | undefined)[] = []
  // No answer to this call can come. It settles because the closing client makes
  // `conversation.end` reject whatever still waits, with the last words of the program.
  void send({ method: 'die' }).then(({ error }) => said.push(error))
  await expect.poll(() => said).toEqual([expect.stringContaining('has ended (code 4)')])
})
