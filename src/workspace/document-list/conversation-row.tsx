/*
 * Draws one conversation below its document and shows it when clicked. Title and working state
 * come from hooks keyed by the conversation's id, while place, focus and tab stop come from the
 * list that draws the row. A right click and the dots button call the same openMenu with the same
 * ids and differ only in the point they pass.
 */
import { useTranslation } from 'react-i18next'
import { useLocation } from 'react-router'
import { useIsWorking } from '../../assistant/live-conversation'
import { useConversationTitle } from '../../chat/history/conversation-titles'
import { showConversation } from '../../chat/show-conversation'
import { useDocumentStore } from '../../documents/use-document-store'
import { IconButton } from '../../ui-kit/icon-button'
import { Ellipsis, MessageSquare } from '../../ui-kit/icons'
import { Spinner } from '../../ui-kit/spinner'
import type { RowPlace } from './document-row'

interface ConversationRowProps extends RowPlace {
  documentId: string
  conversationId: string
  /** It is the one that its document shows. */
  isActive: boolean
}

export function ConversationRow(props: ConversationRowProps) {
  const { documentId, conversationId, isActive, openMenu, tabIndex, style, onFocus } = props
  const { t } = useTranslation()
  const { pathname } = useLocation()
  // The row is marked only if the document is active and its page is in view: at '/' even the
  // active conversation of the active document gets data-active false.
  const isOnScreen =
    useDocumentStore((state) => state.activeId === documentId) && pathname.startsWith('/spec')
  const isWorking = useIsWorking(conversationId)
  const title = useConversationTitle(conversationId) ?? t('shell.sidebar.startConversation')

  const choose = () => showConversation(documentId, conversationId)
  return (
    <li
      style={style}
      onFocus={onFocus}
      data-active={isActive && isOnScreen}
      data-kind="conversation"
      onContextMenu={(event) => {
        event.preventDefault()
        openMenu({ documentId, conversationId, x: event.clientX, y: event.clientY })
      }}
    >
      <button type="button" className="kr-list-main" tabIndex={tabIndex} title={title} onClick={choose}>
        {isWorking ? <Spinner /> : <MessageSquare />}
        <span>{title}</span>
      </button>
      <IconButton
        icon={<Ellipsis />}
        label={t('shell.sidebar.conversationActions')}
        aria-haspopup="menu"
        tabIndex={tabIndex}
        onClick={({ currentTarget }) => {
          // A keyboard press has no useful pointer position, so the menu is placed at the button's
          // lower right corner.
          const { right, bottom } = currentTarget.getBoundingClientRect()
          openMenu({ documentId, conversationId, x: right, y: bottom })
        }}
      />
    </li>
  )
}
