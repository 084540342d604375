import { useTranslation } from 'react-i18next'
import { ElapsedTime } from '../ui-kit/elapsed-time'
import { CircleStop } from '../ui-kit/icons'
import { Spinner } from '../ui-kit/spinner'
import './no-response.css'
import { ProtocolIcon } from './protocol-icon'

const hints = {
  http: 'debug.noHttpDesc',
  sse: 'debug.noSseDesc',
  websocket: 'debug.noWsDesc',
  grpc: 'debug.noGrpcDesc',
  mcp: 'debug.mcp.paneHint',
}

export interface NoResponseProps {
  requestType?: keyof typeof hints
  /** In place of what the type says. */
  description?: string | undefined
  /** Its user has called the request back. */
  isStopped?: boolean
  /** When the request was sent whose response is still to come. */
  awaitedSince?: number | undefined
}

/** What stands where the response will be. */
export function NoResponse(props: NoResponseProps) {
  const { requestType = 'http', description, isStopped = false, awaitedSince } = props
  const { t } = useTranslation()
  if (awaitedSince !== undefined) {
    return (
      <div className="kr-no-response">
        <Spinner size="lg" />
        <p>
          {t('debug.ws.waitingResponse')} · <ElapsedTime since={awaitedSince} />
        </p>
      </div>
    )
  }
  return (
    <div className="kr-no-response">
      {isStopped ? (
        <CircleStop aria-hidden="true" size={28} />
      ) : (
        <ProtocolIcon protocol={requestType} size={28} />
      )}
      <p>{description ?? t(isStopped ? 'responseError.stopped' : hints[requestType])}</p>
    </div>
  )
}
