import { askOwnModel } from '../../ai/model/ask-own-model'
import { AiChatClient } from '../../ai/model/chat-client'
import type { OwnModel } from '../../ai/model/own-model'
import { addressesMeant } from '../../ai/model/own-model'
import type { AiTransport } from '../../ai/model/transport'
import type { RequestError } from '../../request/model/request-error'

/** A model on this machine may first have to be loaded. */
const patienceMs = 90_000

/** Asks the model one small question: the model as it answered, or a sentence that says what is wrong. */
export async function tryModel(
  { address, ...model }: OwnModel,
  transport: AiTransport,
  signal: AbortSignal,
): Promise<OwnModel> {
  let problem: unknown
  for (const meant of addressesMeant(address)) {
    const own = { ...model, address: meant }
    const client = new AiChatClient(
      {
        id: 'own',
        label: own.model,
        baseURL: meant,
        apiKey: own.key,
        model: own.model,
        temperature: 0,
        jsonMode: false,
        advancedCapabilities: false,
      },
      { post: (_url, { headers: _, ...how }) => askOwnModel(own, transport, { ...how, habits: new Set() }) },
    )
    try {
      await client.requestContent(
        [{ role: 'user', content: 'Reply with the word "ready".' }],
        signal,
        patienceMs,
        {
          maxTokens: 16,
        },
      )
      return own
    } catch (error) {
      // Where nobody answers, or somebody wants another key, the other address is no better.
      if ((error as RequestError).code !== 'model_connection') throw error
      problem ??= error
    }
  }
  throw problem
}
