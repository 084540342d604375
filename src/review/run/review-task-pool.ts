import { AiTaskSession } from '../../ai/model/task-session'
import { type AiHttpResponse, type AiTransport, abortError, type PostOptions } from '../../ai/model/transport'

const mostCalls = 12
const mostInput = 580_000

/** Carries the requests of a long review: the hosted service takes only so many of them as one task. */
export class ReviewTaskPool implements AiTransport {
  #task: AiTaskSession | undefined
  #calls = 0
  #inputBytes = 0

  constructor(private readonly createTransport: () => AiTransport) {}

  async post(url: string, request: PostOptions): Promise<AiHttpResponse> {
    if (request.signal?.aborted) throw abortError('Aborted')
    const size = new TextEncoder().encode(request.body).length
    if (this.#calls >= mostCalls || this.#inputBytes + size > mostInput) await this.finish()
    this.#task ??= new AiTaskSession(this.createTransport(), 'review')
    this.#calls++
    this.#inputBytes += size
    return this.#task.post(url, request)
  }

  async finish(): Promise<void> {
    const task = this.#task
    this.#task = undefined
    this.#calls = 0
    this.#inputBytes = 0
    // What was asked is answered, whether or not the service hears that this was all.
    await task?.finish(true).catch(() => {})
  }
}
