import { useAiBackend } from './ai-backend'
import { createHostedProvider } from './hosted-provider'
import { AiChatClient } from './model/chat-client'
import { isNearby } from './model/own-model'
import { createAiTransport } from './transports'

/** A model on a desk writes a few words a second, where others write a page. */
const slownessNearby = 5

/** What every screen that asks a model begins with. */
export function createAiChatClient(): AiChatClient {
  const provider = createHostedProvider()
  const { backend } = useAiBackend.getState()
  const isSlow = backend?.kind === 'own' && isNearby(backend.address)
  return new AiChatClient(provider, createAiTransport(provider), isSlow ? slownessNearby : 1)
}
