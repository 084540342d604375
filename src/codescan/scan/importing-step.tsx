/*
 * Shows a spinner and the folder while a result is written: a set target is worded as merging into
 * that document, none as importing.
 */
import { useTranslation } from 'react-i18next'
import { Spinner } from '../../ui-kit/spinner'
import { FolderPath } from './folder-path'
import type { LiveScan } from './live-scan'

export function ImportingStep({ scan }: { scan: LiveScan }) {
  const { t } = useTranslation()
  return (
    <div className="kr-scan-step">
      <div className="kr-scan-working" role="status">
        <Spinner />
        <strong>{t(scan.target ? 'codeScan.merging' : 'codeScan.importing')}</strong>
      </div>
      <FolderPath path={scan.root} />
    </div>
  )
}
