import { askOwnModel } from '../../ai/model/ask-own-model'
import { fitToLeave } from '../../ai/model/fit-to-leave'
import type { OwnModel } from '../../ai/model/own-model'
import { explanationBody } from '../../ai/model/service-failure'
import type { Habit } from '../../ai/model/service-habits'
import {
  type AiHttpResponse,
  type AiTransport,
  httpResponse,
  type PostOptions,
} from '../../ai/model/transport'
import { isPlainWord } from '../../base/plain-word'

export interface AiBackground {
  transport: AiTransport
  /** The address of the hosted service. Without one the user's own model answers. */
  service?: string
  ownModel(): Promise<OwnModel | null>
  /** What must not leave, whatever it looks like. */
  secrets?(): Promise<string[]>
}

const noModel = explanationBody({
  code: 'model_missing',
  message: 'No model configured. Connect one at the foot of the sidebar.',
})

/**
 * Answers the addresses below "/api/ai", for the window and for a browser tab alike: the one way out to a model.
 * What can't be sent as it is rejects with a sentence.
 */
export function aiAddresses({ transport, service, ownModel, secrets }: AiBackground) {
  const habits = new Map<string, Set<Habit>>()

  return async (
    path: string,
    { headers, body, words, ...how }: Omit<PostOptions, 'method'>,
  ): Promise<AiHttpResponse> => {
    // Which words are the document's own, only the page knows: it has taken out the others that stand like a secret.
    const kept = ((await secrets?.()) ?? []).filter((secret) => !words?.includes(secret))
    const fitted = fitToLeave(body, kept, isPlainWord)
    if (service) {
      const url = new URL(`/api/ai${path}`, service).href
      return transport.post(url, { ...how, method: 'POST', headers, body: fitted })
    }
    // Nobody counts the tasks of one's own model.
    if (path !== '/chat/completions') return httpResponse(404, 'Not Found', '')
    const own = await ownModel()
    if (!own) return httpResponse(503, 'Service Unavailable', noModel)
    const name = `${own.address} ${own.model}`
    const known = habits.get(name) ?? new Set()
    habits.set(name, known)
    return askOwnModel(own, transport, { ...how, body: fitted, habits: known })
  }
}
