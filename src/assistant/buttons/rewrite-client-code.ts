import { errorText } from '../../base/error-text'
import type { Conversation } from '../../chat/conversation/conversation'
import type { ClientCodeCard } from '../../chat/model/cards'
import { readDocument } from '../../documents/read-document'
import { i18n } from '../../locales/i18n'
import { parseOperationRef } from '../../openapi/operation-ref'
import { generateClientCode } from '../../snippets/client-code'

/** Writes the sample on a card anew, for another language or client. */
export async function rewriteClientCode(
  { store, documentId, replaceCard }: Conversation,
  card: ClientCodeCard,
  language: string,
  client: string,
): Promise<void> {
  try {
    const place = parseOperationRef(card.ref)!
    const code = generateClientCode(await readDocument(documentId), place, language, client)
    replaceCard(card.cardId, { ...card, language, client, code })
    store.setState({ error: '' })
  } catch (error) {
    const problem = errorText(error) || i18n.t('aiChat.host.cannotGenerateClient')
    store.setState({ error: problem, lastRequest: '' })
  }
}
