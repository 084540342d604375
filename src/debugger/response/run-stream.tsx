import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { previewText } from '../../request/model/preview/preview-text'
import { runStateLabel } from '../../request/model/run-state-label'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { StreamMessageList } from '../stream/stream-message-list'
import { HttpResponse } from './http-response'
import type { ResponseProtocol } from './response-protocol'

export interface RunStreamProps {
  session: Pick<DebugSession, 'store' | 'clearMessages'>
  protocol: ResponseProtocol
  /** In place of the list of events, on the first tab. */
  preview?: ReactNode
}

/** The events of a run, as they arrive. */
export function RunStream({ session, protocol, preview }: RunStreamProps) {
  const { t } = useTranslation()
  const { messages, forgotten, result, state, ...failure } = useDebugSessionStore(
    session.store,
    useShallow(({ messages, forgottenMessages, result, state, error, errorCode, lastCall }) => ({
      messages,
      forgotten: forgottenMessages,
      result,
      state,
      error,
      errorCode,
      requestMethod: lastCall.requestMethod,
      requestUrl: lastCall.url,
    })),
  )
  const list = <StreamMessageList messages={messages} forgotten={forgotten} onClear={session.clearMessages} />
  return (
    <HttpResponse
      {...failure}
      protocol={protocol}
      // The last event says whether the call has failed.
      response={result ?? { headers: {}, body: previewText(messages.at(-1)?.data) }}
      stream={{
        preview: preview ?? list,
        raw: list,
        status: {
          state,
          statusText:
            result?.status === undefined
              ? runStateLabel(state, t)
              : [result.status, result.statusText].filter(Boolean).join(' '),
          sizeText: t('debug.discovery.eventsCount', { count: messages.length }),
        },
      }}
    />
  )
}
