import { isSaidOpenly, secretsAndWords } from '../platform/secrets-of-page'
import { useAiBackend } from './ai-backend'
import { createHostedProvider } from './hosted-provider'
import { AiChatClient } from './model/chat-client'
import { fitToLeave } from './model/fit-to-leave'
import { isNearby } from './model/own-model'
import type { AiTransport } from './model/transport'
import { createAiTransport } from './transports'

/** A model on a desk writes a few words a second, where others write a page. */
const slownessNearby = 5

/**
 * What every screen that asks a model begins with.
 *
 * @param wrap puts something of the caller's between the client and the way to the model
 */
export function createAiChatClient(
  wrap: (createTransport: () => AiTransport) => AiTransport = (createTransport) => createTransport(),
): AiChatClient {
  const provider = createHostedProvider()
  const { backend } = useAiBackend.getState()
  const isSlow = backend?.kind === 'own' && isNearby(backend.address)
  return new AiChatClient(
    provider,
    wrap(() => fitToLeavePage(createAiTransport(provider))),
    isSlow ? slownessNearby : 1,
  )
}

/** A text as it would reach a model, for whoever decides whether it may. */
export async function textAsItLeaves(text: string): Promise<string> {
  const { secrets } = await secretsAndWords()
  return JSON.parse(fitToLeave(JSON.stringify({ text }), secrets, isSaidOpenly)).text
}

/** The host knows what it keeps itself; what was typed into this page is known here alone. */
const fitToLeavePage = (transport: AiTransport): AiTransport => ({
  async post(url, options) {
    const { secrets, words } = await secretsAndWords()
    return transport.post(url, { ...options, words, body: fitToLeave(options.body, secrets, isSaidOpenly) })
  },
})
