import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import type { CompletionMessage } from '../../src/ai/model/completion'

/** What the service answers: a text is the model's reply. */
export type ModelReply =
  | string
  | {
      content?: string | null
      /** Calls of tools, with their arguments as an object. */
      calls?: { name: string; args?: object }[]
      /** "length" for a reply that ends at the output limit. */
      finishReason?: string
      /** Before the answer begins; `Infinity` never answers. */
      delayMs?: number
      /** It waits for `release()`: what happens meanwhile takes as long as it takes. */
      isHeld?: boolean
      status?: number
      headers?: Record<string, string>
      /** In place of a reply: a text as it stands, or an object as JSON. */
      body?: string | object
      /** The connection breaks after so many characters. */
      cutAfter?: number
    }

export interface ModelRequest {
  path: string
  headers: IncomingHttpHeaders
  body: { messages: CompletionMessage[]; [name: string]: unknown }
  /** When the caller left without waiting for the answer. */
  leftAt?: number
}

/** Answers a request by what stands in it. */
export type Player = (request: ModelRequest['body']) => ModelReply

/**
 * A service that speaks chat completions and answers what it was told to: the first request gets the first reply, and so
 * on. Without a script, and behind its end, it says that it is ready.
 */
export async function startModel(...script: ModelReply[]) {
  let replies = script
  let player: Player | undefined
  const requests: ModelRequest[] = []
  const held: (() => void)[] = []
  const server = createServer(async (request, response) => {
    let text = ''
    for await (const piece of request) text += piece
    const body = text ? JSON.parse(text) : {}
    const reply = player?.(body) ?? replies[requests.length] ?? '{"message":"Ready.","cards":[]}'
    const asked: ModelRequest = { path: request.url!, headers: request.headers, body }
    requests.push(asked)
    response.once('close', () => {
      if (!response.writableFinished) asked.leftAt = Date.now()
    })

    const {
      delayMs = 0,
      isHeld = false,
      status = 200,
      headers,
      cutAfter,
      ...said
    } = typeof reply === 'string' ? { content: reply } : reply
    if (delayMs === Number.POSITIVE_INFINITY) return
    // At once: whoever sees the request may release it.
    if (isHeld) await new Promise<void>((answer) => held.push(answer))
    await pause(delayMs)
    const written = said.body ?? completion(said, requests.length)
    const answer = typeof written === 'string' ? written : JSON.stringify(written)
    response.writeHead(status, { 'content-type': 'application/json', ...headers })
    if (cutAfter === undefined) response.end(answer)
    else response.write(answer.slice(0, cutAfter), () => response.destroy())
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  return {
    address: `http://127.0.0.1:${port}/v1`,
    /** Since the service was started or got its last script. */
    requests: requests as readonly ModelRequest[],
    /** Begins anew: the next request is the first. */
    script(...next: ModelReply[]) {
      player = undefined
      replies = next
      requests.length = 0
    },
    /** From now on somebody plays it. */
    play(next: Player) {
      player = next
      requests.length = 0
    },
    /** Gives the answers that are held back. */
    release() {
      for (const answer of held.splice(0)) answer()
    },
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

function completion(
  { content = null, calls = [], finishReason }: Exclude<ModelReply, string>,
  number: number,
): object {
  const toolCalls = calls.map(({ name, args = {} }, index) => ({
    id: `call_${number}_${index}`,
    type: 'function',
    function: { name, arguments: JSON.stringify(args) },
  }))
  const message = { role: 'assistant', content, ...(toolCalls.length > 0 && { tool_calls: toolCalls }) }
  const reason = finishReason ?? (toolCalls.length > 0 ? 'tool_calls' : 'stop')
  return { object: 'chat.completion', choices: [{ index: 0, message, finish_reason: reason }] }
}

/** Makes it the model of an open application; then its script begins. */
export async function connectModel(
  page: Page,
  service: Awaited<ReturnType<typeof startModel>>,
  ...script: ModelReply[]
): Promise<void> {
  service.script()
  const answer = await page.evaluate(
    (address) => window.aiModelApi!.connect({ requestId: 'connect', address, model: 'scripted' }),
    service.address,
  )
  if (!answer.success) throw new Error(answer.error)
  service.script(...script)
}
