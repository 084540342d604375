/*
 * Chooses between three views of a stream session: the running stream, an error, or an empty
 * state. The choice is made anew from the store, so the first event or an opened connection
 * switches to the stream by itself. Props beyond session and protocol go to the empty state alone.
 */
import { useShallow } from 'zustand/react/shallow'
import { NoResponse, type NoResponseProps } from '../../request/no-response'
import { ResponseError } from '../response/response-error'
import type { ResponseProtocol } from '../response/response-protocol'
import { RunStream } from '../response/run-stream'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { useWaiting } from '../session/use-waiting'

interface StreamResponsePaneProps extends NoResponseProps {
  session: DebugSession
  protocol: ResponseProtocol
}

/** The events of an open connection; before there are any, how to get some, or why there are none. */
export function StreamResponsePane({ session, protocol, ...empty }: StreamResponsePaneProps) {
  const { isSilent, error, errorCode, url } = useDebugSessionStore(
    session.store,
    useShallow(({ messages, connected, error, errorCode, lastCall }) => ({
      isSilent: messages.length === 0 && !connected,
      error,
      errorCode,
      url: lastCall.url,
    })),
  )
  const waiting = useWaiting(session.store)
  // Checked before the error: if a stream fails after three events, those events stay in view. An
  // error takes the whole pane only when nothing came and no connection is open.
  if (!isSilent) return <RunStream session={session} protocol={protocol} />
  if (error) return <ResponseError message={error} code={errorCode} url={url} protocol={protocol} />
  return <NoResponse {...empty} awaitedSince={waiting?.since} />
}
