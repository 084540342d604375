import { hasModel, useAiBackend } from '../ai/ai-backend'
import { createAiChatClient } from '../ai/create-chat-client'
import { resolveReplyLocale } from '../ai/reply-languages'
import { newId } from '../base/id'
import { recordOf } from '../base/record'
import { inQuiet } from '../base/steps'
import { replyLanguage } from '../chat/composer/assistant-preferences'
import type { Conversation } from '../chat/conversation/conversation'
import { hasBegun, isRunning } from '../chat/conversation/conversation-state'
import { buildCapabilityCard } from '../chat/model/capabilities/build-capability-card'
import { suggestCapabilities } from '../chat/model/capabilities/suggest-capabilities'
import type { CapabilityCard } from '../chat/model/cards'
import { onActiveSpec } from '../documents/active-document/active-spec'
import { readText } from '../documents/read-document'
import { useDocumentStore } from '../documents/use-document-store'
import { i18n } from '../locales/i18n'
import { apiInventory, buildApiInventory } from '../openapi/inventory/build-inventory'
import { isDesktop } from '../platform/is-desktop'
import { documentText } from './document-text'
import { officialLinks } from './official-links'

/** The menu of what can be done with the document of a conversation. */
export function createMenu(conversation: Conversation) {
  const { store, append, run, documentId } = conversation
  const say = (key: string) => {
    if (!isRunning(store.getState(), 'request'))
      store.setState({ status: () => i18n.t(`aiChat.status.${key}`) })
  }
  const readDocument = async () => {
    const document = await readText(documentText(conversation)).catch(() => null)
    // The menu counts what is in there.
    await inQuiet(apiInventory(document))
    return document
  }
  const menuOf = (document: unknown, suggestion = ''): CapabilityCard => ({
    ...buildCapabilityCard(suggestion, document, { desktop: isDesktop(), hasModel: hasModel() }, i18n.t),
    links: officialLinks(),
  })

  /** Says no longer that a text can't be read when it has been mended. */
  function greetOnceReadable() {
    const stop = onActiveSpec((spec) => {
      if (spec.documentId !== documentId || !spec.document || spec.isBroken) return
      stop()
      if (!hasBegun(store.getState().messages)) void menu.greet()
    })
  }

  /** Nobody has asked for more yet, so it can be said anew. */
  const greetAgain = () => {
    const { messages } = store.getState()
    if (messages.length === 1 && !hasBegun(messages)) void menu.greet()
  }
  i18n.on('languageChanged', greetAgain)
  const stopFollowing = useAiBackend.subscribe(({ backend }, before) => {
    if (backend?.kind !== before.backend?.kind) greetAgain()
  })

  /** What the menu was made for: while endpoints come, go and get other names, it must not speak of others. */
  let known = ''
  const stopReading = onActiveSpec(({ documentId: shown, document }) => {
    if (shown === documentId && document && outlineOf(document) !== known) greetAgain()
  })

  const menu = {
    /** Begins a conversation with it. */
    async greet() {
      if (!useDocumentStore.getState().documents.some(({ id }) => id === documentId)) return
      const document = await readDocument()
      known = outlineOf(document)
      const cards = [menuOf(document)]
      const message = { id: newId(), role: 'assistant' as const, content: '', cards, timestamp: Date.now() }
      store.setState(({ messages }) => (hasBegun(messages) ? {} : { messages: [message] }))
      if (document === null) greetOnceReadable()
    },

    end() {
      i18n.off('languageChanged', greetAgain)
      stopFollowing()
      stopReading()
    },

    async show() {
      append(await greetingLine(), [menuOf(await readDocument())])
      say('ready')
    },

    /** Shows a new one, which a model may have thought of. */
    refresh: () =>
      run('errand', async (signal) => {
        say('discoveringCapabilities')
        const document = await readDocument()
        const suggestion = await suggest(document, signal)
        if (signal.aborted) return
        append('', [menuOf(document, suggestion)])
        say('ready')
      }),
  }
  return menu
}

/** How many operations there are, and what those are called that a menu can name: at once for any size. */
function outlineOf(document: unknown): string {
  const { info, paths } = recordOf(document)
  const items = Object.values(recordOf(paths)).map(recordOf)
  const count = items.reduce((sum, item) => sum + Object.keys(item).length, 0)
  const named = items.slice(0, 20).flatMap((item) => Object.values(item).map(recordOf))
  return [count, recordOf(info).title, ...named.map(({ summary }) => summary)].join('\n')
}

async function suggest(document: unknown, signal: AbortSignal): Promise<string> {
  const { digest, endpointCount } = buildApiInventory(document) ?? {}
  // A service counts what it is asked, and a menu is not worth a question.
  if (!digest || useAiBackend.getState().backend?.kind !== 'own') return ''
  const place = { desktop: isDesktop(), hasEndpoints: endpointCount! > 0 }
  return suggestCapabilities(createAiChatClient(), {
    digest,
    language: replyLanguage(),
    signal,
    ...place,
  }).catch(() => '')
}

/** In the language of the replies. */
async function greetingLine(): Promise<string> {
  const lng = resolveReplyLocale(replyLanguage())
  await i18n.loadLanguages(lng)
  return i18n.t(`aiChat.capability.line${Date.now() % 3}`, { lng })
}
