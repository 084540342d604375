import { Send } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { ToolStandIn } from '../../tools/tool-stand-in'
import { Button } from '../../ui-kit/button'
import type { WorkspaceTab } from '../../workspace/tabs/open-tabs'
import { RequestMark } from '../explorer/request-mark'
import './debug-operation-view.css'
import { useTabFace } from './use-tab-face'

interface DebugOperationViewProps {
  tab: WorkspaceTab
  onPromoteScratch: (scratchId: string) => void
}

/** One open request. */
export function DebugOperationView({ tab, onPromoteScratch }: DebugOperationViewProps) {
  const { t } = useTranslation()
  const { label, description, method, protocol } = useTabFace(tab)
  const { scratchId } = tab
  return (
    <>
      <header className="kr-debug-operation">
        <RequestMark method={method} protocol={protocol} />
        <h2>{label}</h2>
        {scratchId ? (
          <Button variant="primary" onClick={() => onPromoteScratch(scratchId)}>
            {t('addToSpec.specButton')}
          </Button>
        ) : (
          <code>{description}</code>
        )}
      </header>
      <ToolStandIn name="debugger" icon={<Send />} />
    </>
  )
}
