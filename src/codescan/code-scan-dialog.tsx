import { FolderCode } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { EmptyState } from '../ui-kit/empty-state'
import { Modal } from '../ui-kit/modal'

export interface CodeScanDialogProps {
  open: boolean
  onClose: () => void
}

/** Holds the place of the code scan, and says what it will do. */
export function CodeScanDialog({ open, onClose }: CodeScanDialogProps) {
  const { t } = useTranslation()
  return (
    <Modal open={open} onClose={onClose} title={t('codeScan.menuTitle')}>
      <EmptyState icon={<FolderCode />} title={t('workspace.standIn.codeScan')} />
    </Modal>
  )
}
