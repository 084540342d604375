import { newId } from '../../base/id'
import { recordOf } from '../../base/record'
import { serviceFailure } from './service-failure'
import { type AiHttpResponse, type AiTransport, abortError, type PostOptions } from './transport'

const controlPatienceMs = 15_000
const finishAttempts = 2

/** What the hosted service may be asked to count. */
export type AiTaskKind = 'chat' | 'review'

/** Sends the requests of one piece of work, one after another, and lets the hosted service count them as one task. */
export class AiTaskSession implements AiTransport {
  readonly inner: AiTransport
  readonly kind: string
  readonly id = newId()
  started = false
  /** The service counts. */
  enabled = false
  base = ''

  constructor(inner: AiTransport, kind: string) {
    this.inner = inner
    this.kind = kind
  }

  async post(url: string, options: PostOptions): Promise<AiHttpResponse> {
    assertWanted(options.signal)
    if (!this.started) {
      await this.#start(url.replace(/\/chat\/completions\/?$/, ''))
      assertWanted(options.signal)
    }
    if (!this.enabled) return this.inner.post(url, options)
    const body = { ...recordOf(JSON.parse(options.body)), taskId: this.id, callId: newId() }
    return this.inner.post(url, { ...options, body: JSON.stringify(body) })
  }

  async #start(base: string): Promise<void> {
    this.base = base
    const response = await this.#control('start', { id: this.id, kind: this.kind })
    if (response.status !== 404) {
      const { enabled, status } = recordOf(await passed(response).then((answer) => answer.json()))
      if (enabled === true && status !== 'pending') throw new Error('AI task is already closed.')
      this.enabled = enabled === true
    }
    this.started = true
  }

  async finish(success: boolean): Promise<void> {
    if (!this.started || !this.enabled) return
    for (let attempt = 1; ; attempt++) {
      try {
        await passed(await this.#control('finish', { id: this.id, success }))
        return
      } catch (error) {
        if (attempt === finishAttempts) throw error
      }
    }
  }

  #control(step: 'start' | 'finish', body: object): Promise<AiHttpResponse> {
    return this.inner.post(`${this.base}/tasks/${step}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
      timeoutMs: controlPatienceMs,
    })
  }
}

function assertWanted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortError('Aborted')
}

async function passed(response: AiHttpResponse): Promise<AiHttpResponse> {
  if (response.ok) return response
  throw serviceFailure(response.status, await response.text(), false)
}

/** Does a piece of work as one task of the service, and tells it how the work has ended. */
export async function withAiTask<Result>(
  inner: AiTransport,
  kind: string,
  run: (session: AiTaskSession) => Promise<Result>,
): Promise<Result> {
  const session = new AiTaskSession(inner, kind)
  let result: Result
  try {
    result = await run(session)
  } catch (error) {
    await session.finish(false).catch(() => {})
    throw error
  }
  await session.finish(true)
  return result
}
