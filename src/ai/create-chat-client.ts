import { createHostedProvider } from './hosted-provider'
import { AiChatClient } from './model/chat-client'
import { createAiTransport } from './transports'

/** What every screen that asks a model begins with. */
export function createAiChatClient(): AiChatClient {
  const provider = createHostedProvider()
  return new AiChatClient(provider, createAiTransport(provider))
}
