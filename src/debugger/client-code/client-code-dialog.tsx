/*
 * Frames the generated program in a modal and loads the preview only when it is needed. When the
 * preview reports that no program is possible, the modal shrinks, drops its hint and offers a way
 * back.
 */
import { lazy, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { Modal } from '../../ui-kit/modal'
import { Skeleton } from '../../ui-kit/skeleton'
import type { DebugSession } from '../session/debug-session'

/**
 * Split off with its generators, so their code is fetched when the dialog first renders; the
 * skeleton fills the gap.
 */
const ClientCodePreview = lazy(() => import('./client-code-preview'))

/** The open request as a program. */
export function ClientCodeDialog({ session, onClose }: { session: DebugSession; onClose: () => void }) {
  const { t } = useTranslation()
  // Goes only from false to true: the dialog has to be opened anew to try again.
  const [isBroken, setIsBroken] = useState(false)
  return (
    <Modal
      open
      size={isBroken ? 'sm' : 'lg'}
      scroll={false}
      title={t('debug.clientCode')}
      description={isBroken ? undefined : t('debug.clientCodeHint')}
      footer={isBroken && <Button onClick={onClose}>{t('common.back')}</Button>}
      onClose={onClose}
    >
      <ChunkErrorBoundary scope="client-code" loading={<Skeleton width="100%" height={320} />}>
        <ClientCodePreview session={session} onBroken={() => setIsBroken(true)} />
      </ChunkErrorBoundary>
    </Modal>
  )
}
