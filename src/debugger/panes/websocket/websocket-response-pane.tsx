/*
 * Shows either the reply to the selected message or the log of the whole connection, with two tabs
 * and a status line above. The store holds the user's choice of tab, and the pane derives from it
 * what can really be shown. Messages and their replies come from the same store that the request
 * side edits, so selecting another message there changes the reply here.
 */
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { LazyCodeEditor } from '../../../editor'
import { useDebugSchemas } from '../../../request/editor-schemas/debug-schema-context'
import { NoResponse } from '../../../request/no-response'
import { ScrollStrip } from '../../../ui-kit/scroll-strip'
import { StripTab } from '../../../ui-kit/strip-tab'
import '../../response/http-response.css'
import { selectedMessageGroup } from '../../../request/model/sending/message-groups'
import { ResponseError } from '../../response/response-error'
import type { DebugSession } from '../../session/debug-session'
import { useDebugSessionStore } from '../../session/debug-session-store'
import { useWaiting } from '../../session/use-waiting'
import { StreamMessageList } from '../../stream/stream-message-list'
import '../../response/response-status-bar.css'

/** The reply to the chosen message, or all that went over the connection. */
export function WebSocketResponsePane({ session }: { session: DebugSession }) {
  const { t } = useTranslation()
  const { store, clearMessages } = session
  const schemas = useDebugSchemas()
  const waiting = useWaiting(store)
  // What is not named here, `messageGroups` and `selectedMessage`, gathers in `groups`, the object
  // that the lookup of the selected message takes.
  const {
    connected,
    messages,
    forgotten,
    error,
    errorCode,
    url,
    showSessionLog,
    setShowSessionLog,
    ...groups
  } = useDebugSessionStore(
    store,
    useShallow((state) => ({
      connected: state.connected,
      messages: state.messages,
      error: state.error,
      errorCode: state.errorCode,
      forgotten: state.forgottenMessages,
      url: state.lastCall.url,
      showSessionLog: state.showSessionLog,
      setShowSessionLog: state.setShowSessionLog,
      messageGroups: state.messageGroups,
      selectedMessage: state.selectedMessage,
    })),
  )
  const message = selectedMessageGroup(groups)
  // Undefined means no reply yet. The comparisons below test for exactly that, so an empty reply
  // still counts as one.
  const reply = message?.response
  // Messages dropped from the list still count: 50 kept and 20 forgotten give 70.
  const count = messages.length + forgotten
  // The log shows when chosen, and also when there is no reply but a connection or some traffic.
  // With a reply and no such choice the reply shows, even while connected. With no reply,
  // connection or traffic this is false, and the empty state appears.
  const showsLog = showSessionLog || (reply === undefined && (connected || count > 0))
  // A closed connection that carried something is told apart from one that has nothing to show.
  const status = connected ? 'connectedFrames' : count > 0 ? 'closedFrames' : 'disconnected'

  // The order of the cases below matters: an error hides both log and reply, whichever tab is
  // active, and the empty state is left for when none of the others applies.
  return (
    <section className="kr-response" aria-label={t('debug.responseAria')}>
      <header>
        <ScrollStrip
          role="tablist"
          label={t('debug.responseViewsAria')}
          activeKey={showsLog ? 'log' : 'reply'}
        >
          <StripTab
            isActive={!showsLog}
            disabled={reply === undefined}
            onSelect={() => setShowSessionLog(false)}
          >
            {t('debug.ws.messageResponseTitle', { name: message?.name || t('debug.ws.defaultMessageName') })}
          </StripTab>
          <StripTab isActive={showsLog} onSelect={() => setShowSessionLog(true)}>
            {t('debug.ws.sessionLog')}
          </StripTab>
        </ScrollStrip>
        <span className="kr-response-status-bar">
          <small role="status" className="kr-response-status" data-tone={connected ? 'success' : 'neutral'}>
            {t(`debug.ws.${status}`, { count })}
          </small>
        </span>
      </header>
      {error ? (
        <ResponseError message={error} code={errorCode} url={url} protocol="WebSocket" />
      ) : showsLog ? (
        <StreamMessageList messages={messages} forgotten={forgotten} onClear={clearMessages} />
      ) : reply !== undefined ? (
        <LazyCodeEditor
          readOnly
          mode={message?.type === 'json' ? 'json' : 'text'}
          schema={message?.type === 'json' ? schemas.response : undefined}
          value={reply}
        />
      ) : (
        <NoResponse requestType="websocket" awaitedSince={waiting?.since} />
      )}
    </section>
  )
}
