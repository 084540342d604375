import { ArrowLeftRight, Globe, Radio, Workflow } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { ElapsedTime } from '../ui-kit/elapsed-time'
import { Spinner } from '../ui-kit/spinner'
import './no-response.css'

const kinds = {
  http: { icon: Globe, textKey: 'debug.noHttpDesc' },
  sse: { icon: Radio, textKey: 'debug.noSseDesc' },
  websocket: { icon: ArrowLeftRight, textKey: 'debug.noWsDesc' },
  grpc: { icon: Workflow, textKey: 'debug.noGrpcDesc' },
  mcp: { icon: ArrowLeftRight, textKey: 'debug.mcp.paneHint' },
}

export interface NoResponseProps {
  requestType?: keyof typeof kinds
  /** In place of what the type says. */
  description?: string
  /** When the request was sent whose response is still to come. */
  awaitedSince?: number | undefined
}

/** What stands where the response will be. */
export function NoResponse({ requestType = 'http', description, awaitedSince }: NoResponseProps) {
  const { t } = useTranslation()
  const { icon: Icon, textKey } = kinds[requestType]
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
      <Icon size={28} strokeWidth={1.5} aria-hidden="true" />
      <p>{description ?? t(textKey)}</p>
    </div>
  )
}
