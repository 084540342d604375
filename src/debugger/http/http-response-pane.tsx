/*
 * Chooses the view of an answer by what the store holds. A first message brings up the stream
 * view, whatever else is there; an 'sse' session with no message, result or error gets a
 * placeholder; everything else is shown as a single response. Streams other than an agent's also
 * get a preview of their text.
 */
import { lazy } from 'react'
import { useTranslation } from 'react-i18next'
import { NoResponse } from '../../request/no-response'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { EditorPlaceholder } from '../../ui-kit/placeholders'
import { RunResponse } from '../response/run-response'
import { RunStream } from '../response/run-stream'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { useWaiting } from '../session/use-waiting'

/**
 * Fetched when a preview is first rendered, so a plain response does not load it.
 */
const StreamPreview = lazy(() => import('../stream/stream-preview'))

export function HttpResponsePane({ session }: { session: DebugSession }) {
  const { store, protocol } = session
  // A boolean rather than the list: the pane changes with the first message, while `TextOfStream`
  // follows each one.
  const isStream = useDebugSessionStore(store, ({ messages }) => messages.length > 0)
  const isSilent = useDebugSessionStore(store, ({ result, error }) => !result && !error)
  const waiting = useWaiting(store)
  const name = protocol === 'a2a' ? 'A2A' : 'HTTP'
  if (isStream) {
    return (
      <RunStream
        session={session}
        protocol={name}
        preview={protocol === 'a2a' ? undefined : <TextOfStream session={session} />}
      />
    )
  }
  // An 'sse' run that ended with a result or an error but without messages passes this line and is
  // shown as a plain response.
  if (protocol === 'sse' && isSilent) return <NoResponse requestType="sse" awaitedSince={waiting?.since} />
  return <RunResponse store={store} protocol={name} />
}

function TextOfStream({ session: { store, clearMessages } }: { session: DebugSession }) {
  const { t } = useTranslation()
  const messages = useDebugSessionStore(store, (state) => state.messages)
  const forgotten = useDebugSessionStore(store, (state) => state.forgottenMessages)
  // May be of any type, so whatever is not a string is shown as an empty path. A new path is
  // merged into the config, which keeps its other keys.
  const contentPath = useDebugSessionStore(store, (state) => state.protocolConfig.contentPath)
  return (
    <ChunkErrorBoundary
      scope="stream-preview"
      loading={<EditorPlaceholder label={t('debug.discovery.loadingStreamPreview')} />}
    >
      <StreamPreview
        messages={messages}
        forgotten={forgotten}
        onClear={clearMessages}
        customPath={typeof contentPath === 'string' ? contentPath : ''}
        onCustomPathChange={(path) =>
          store.getState().setProtocolConfig((config) => ({ ...config, contentPath: path }))
        }
      />
    </ChunkErrorBoundary>
  )
}
