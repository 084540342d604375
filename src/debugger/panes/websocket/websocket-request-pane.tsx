/*
 * Builds the request side of a WebSocket session by filling two slots of the shared request view:
 * the message editor as body, and the buttons that send a message or stop waiting. Both follow the
 * same store flags, so editing and sending are blocked together while a message is under way.
 */
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { Button } from '../../../ui-kit/button'
import { SessionRequest } from '../../request-pane/session-request'
import type { DebugSession } from '../../session/debug-session'
import { useDebugSessionStore } from '../../session/debug-session-store'
import { SessionMessages } from '../session-messages'

export const WebSocketRequestPane = ({ session }: { session: DebugSession }) => (
  <SessionRequest
    session={session}
    bodyPanel={<Messages session={session} />}
    messageActions={<MessageActions session={session} />}
  />
)

function Messages({ session: { store } }: { session: DebugSession }) {
  // The messages stay locked from sending until the wait for a reply ends.
  const isBusy = useDebugSessionStore(store, ({ sending, awaitingMessage }) => sending || awaitingMessage)
  return <SessionMessages store={store} readOnly={isBusy} />
}

function MessageActions({ session }: { session: DebugSession }) {
  const { t } = useTranslation()
  // Both functions are passed on as bare click handlers, so they must work without `this`.
  const { store, sendMessage, stopWaiting } = session
  // Sending needs an open connection, no message under way and at least one message; an empty list
  // disables the button even when connected.
  const { canSend, isWaiting } = useDebugSessionStore(
    store,
    useShallow(({ connected, sending, awaitingMessage, messageGroups }) => ({
      canSend: connected && !sending && !awaitingMessage && messageGroups.length > 0,
      isWaiting: awaitingMessage,
    })),
  )
  return (
    <>
      <small role="status" title={t('debug.ws.captureTitle')}>
        {isWaiting ? t('debug.ws.waitingResponse') : canSend && t('debug.ws.captureNext')}
      </small>
      {isWaiting && (
        <Button variant="ghost" size="xs" onClick={stopWaiting}>
          {t('debug.ws.stopWaiting')}
        </Button>
      )}
      <Button variant="primary" size="xs" disabled={!canSend} onClick={sendMessage}>
        {t('debug.sendMessage')}
      </Button>
    </>
  )
}
