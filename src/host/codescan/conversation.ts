import { AiChatClient } from '../../ai/model/chat-client'
import type { CompletionMessage } from '../../ai/model/completion'
import { findModelJson } from '../../ai/model/model-json'
import type { AiHttpResponse, AiTransport } from '../../ai/model/transport'
import { UnreachableError } from '../../ai/model/transport'
import { errorText } from '../../base/error-text'
import { isRecord, listOf, recordOf, textOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { ReviewStep, ScanAiSettings, ScanFailureReason } from '../../codescan/model/records'
import { publicSource } from '../../openapi/secrets/public-source'
import { unlessAborted } from '../abort-signals'
import { failure } from './read-resolution'

const patienceMs = 180_000
/** A service that is busy or has stumbled is asked again after these pauses. */
const pausesMs = [1000, 4000]
const mostNeeded = 8
const mostLookUps = 5
/** A look-up that failed costs none of these, but a project that can't be read isn't asked for ever. */
const mostFailures = 2

const unread = 'The project could not be read just now. That says nothing of what there is in it.'

/** Who is asked about a project, and what finds more of its code. */
export interface Asking {
  ai: ScanAiSettings
  transport: AiTransport
  signal: AbortSignal
  codeOf: (names: string[]) => Promise<string>
  /** Hears what goes on. */
  onStep?: (doing: ReviewStep['doing'], names?: string[]) => void
}

/** Tells a model how to get more code, whatever it is asked. */
export const lookingUp = `Look up what decides and isn't shown before you answer. {"needs": ["Role.update", "src/app.ts:120-260", "src/auth/", "\\"parseInt8\\""]}, and nothing beside it, brings up to ${mostNeeded} pieces of the project: the code of a name (with its class, module or package before it, where others have the same name), a file or some of its lines, the names of the files in a folder, or the places where certain words stand, in quotes of their own. There is room for some 800 lines at a time: of long files, ask for lines. You may do so ${mostLookUps} times: rather look than guess.`

/** A model that is asked about a project, one question after the other. It may look up more code before it answers. */
export class Conversation {
  readonly #asking: Asking
  readonly #client: AiChatClient
  readonly #messages: CompletionMessage[]
  #last: AiHttpResponse | undefined
  #lookUps = mostLookUps
  #failures = 0

  constructor(instructions: string, asking: Asking) {
    const { ai, transport, signal } = asking
    this.#asking = asking
    this.#messages = [{ role: 'system', content: instructions }]
    this.#client = new AiChatClient(
      { id: 'code-scan', label: '', temperature: 0, jsonMode: true, advancedCapabilities: false, ...ai },
      {
        post: async (url, options) =>
          (this.#last = await patiently(() => transport.post(url, options), signal)),
      },
    )
  }

  async ask(question: object): Promise<string> {
    let content = await this.#say(question)
    while (this.#lookUps > 0) {
      const needed = neededIn(content)
      if (needed.length === 0) break
      this.#asking.onStep?.('code', needed)
      const code = await this.#asking.codeOf(needed).catch(() => undefined)
      if (code === undefined) this.#failures++
      else this.#lookUps--
      if (this.#failures === mostFailures) this.#lookUps = 0
      const note = this.#lookUps > 0 ? `Answer, or look further: ${this.#lookUps} times left.` : 'Answer now.'
      content = await this.#say({ code: code === undefined ? unread : publicSource(code), note })
    }
    return content
  }

  async #say(words: object): Promise<string> {
    this.#messages.push({ role: 'user', content: JSON.stringify(words) })
    const { signal } = this.#asking
    this.#last = undefined
    const { content, finishReason } = await this.#client.requestContent(this.#messages, signal, patienceMs)
    if (finishReason === 'length')
      throw new NoAnswerError('output_limit', 'The answer of the model was cut off.')
    if (!content.trim()) throw new NoAnswerError('output_empty', 'The model gave no answer.')
    this.#messages.push({ role: 'assistant', content })
    return content
  }

  /** Why there is no answer, by what a question has thrown. */
  failure(error: unknown): ReturnType<typeof failure> {
    if (this.#asking.signal.aborted) return failure('network', 'Stopped.')
    if (error instanceof NoAnswerError) return failure(error.reason, error.message)
    const reason = reasonFor(this.#last, error)
    return failure(reason, errorText(error), reason === 'parse' ? 'INVALID_RESPONSE_ENVELOPE' : undefined)
  }
}

class NoAnswerError extends Error {
  override name = 'NoAnswerError'
  constructor(
    readonly reason: ScanFailureReason,
    message: string,
  ) {
    super(message)
  }
}

/** What else a model wants to see before it answers. */
function neededIn(content: string): string[] {
  if (!content.includes('"needs"')) return []
  return listOf(recordOf(findModelJson(content, (value) => isRecord(value) && 'needs' in value)).needs)
    .filter((name) => typeof name === 'string')
    .slice(0, mostNeeded)
}

async function patiently(post: () => Promise<AiHttpResponse>, signal: AbortSignal): Promise<AiHttpResponse> {
  for (const pause of pausesMs) {
    const response = await post()
    const isPassing = response.status === 429 || response.status >= 500
    if (!isPassing || lasting.has(codeIn(await response.text())) || signal.aborted) return response
    await unlessAborted(signal, new Promise((resolve) => setTimeout(resolve, pause)))
  }
  return post()
}

/** There is no model, or nobody at its address: our own side says so, and asking again changes nothing. */
const lasting = new Set(['model_missing', 'network_error'])
const codeIn = (body: string) => textOf(recordOf(recordOf(tryJson(body)).explanation).code)

function reasonFor(response: AiHttpResponse | undefined, error: unknown): ScanFailureReason {
  const { code } = Object(error)
  if (!response || error instanceof UnreachableError || code === 'network_error') return 'network'
  if (code === 'model_missing') return 'config'
  const { status } = response
  if (status === 401 || status === 403) return 'auth'
  if (status === 402) return 'credits'
  if (status === 429) return 'rate'
  if (status >= 500) return 'upstream'
  return response.ok ? 'parse' : 'config'
}
