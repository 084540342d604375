import type { Conversations } from '../../chat/history/conversation-store'

/** The list as it is drawn: every row of one height, so that only those in view need to exist. */
export type ListRow =
  | { kind: 'document'; documentId: string; isExpanded: boolean }
  | { kind: 'conversation'; documentId: string; conversationId: string; isActive: boolean }

export const listRows = (
  documentIds: string[],
  isExpanded: (documentId: string) => boolean,
  conversationsOf: (documentId: string) => Conversations,
): ListRow[] =>
  documentIds.flatMap((documentId): ListRow[] => {
    const document: ListRow = { kind: 'document', documentId, isExpanded: isExpanded(documentId) }
    if (!document.isExpanded) return [document]
    const { ids, active } = conversationsOf(documentId)
    return [
      document,
      ...ids.map(
        (conversationId): ListRow => ({
          kind: 'conversation',
          documentId,
          conversationId,
          isActive: conversationId === active,
        }),
      ),
    ]
  })

/** Pinned documents first; otherwise the order stays. */
export const inListOrder = <Document extends { pinned?: boolean }>(documents: Document[]): Document[] => [
  ...documents.filter(({ pinned }) => pinned),
  ...documents.filter(({ pinned }) => !pinned),
]
