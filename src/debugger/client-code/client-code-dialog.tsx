import { lazy } from 'react'
import { useTranslation } from 'react-i18next'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { Modal } from '../../ui-kit/modal'
import { Skeleton } from '../../ui-kit/skeleton'
import type { DebugSession } from '../session/debug-session'

const ClientCodePreview = lazy(() => import('./client-code-preview'))

/** The open request as a program. */
export function ClientCodeDialog({ session, onClose }: { session: DebugSession; onClose: () => void }) {
  const { t } = useTranslation()
  return (
    <Modal
      open
      size="lg"
      scroll={false}
      title={t('debug.clientCode')}
      description={t('debug.clientCodeHint')}
      onClose={onClose}
    >
      <ChunkErrorBoundary scope="client-code" loading={<Skeleton width="100%" height={320} />}>
        <ClientCodePreview session={session} />
      </ChunkErrorBoundary>
    </Modal>
  )
}
