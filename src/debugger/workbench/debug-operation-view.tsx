import { Send } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { Operation } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { RequestMark } from '../../request/request-mark'
import { ToolStandIn } from '../../tools/tool-stand-in'
import { Button } from '../../ui-kit/button'
import type { WorkspaceTab } from '../tabs/open-tabs'
import './debug-operation-view.css'
import { useTabFace } from './use-tab-face'

export interface DebugOperationViewProps {
  tab: WorkspaceTab
  /** The user has changed the request: its tab stays from now on. */
  onEdit: () => void
  /**
   * Writes the operation into the document, at another place if `target` says so, and saves the document. False when it
   * was not saved; fails with a message for the user.
   */
  onSave: (operation: Operation, target?: EndpointLocation) => Promise<boolean>
  /** The quick request is to become an operation of the document. */
  onPromoteScratch: (scratchId: string) => void
}

/** One open request. Until it can be sent, it can only join the document. */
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
