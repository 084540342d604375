import { CloudOff, RotateCw } from 'lucide-react'
import { Component, type ReactNode, Suspense, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { i18n } from '../locales/i18n'
import { Button } from './button'
import { forgetChunkReload, isChunkLoadError, markChunkReload, retryChunkScope } from './chunk-reload'
import { EmptyState } from './empty-state'
import { Spinner } from './spinner'
import './chunk-error-boundary.css'

export interface ChunkErrorBoundaryProps {
  /** Names the part of the screen: each reloads the page by itself only once. */
  scope: string
  /** Shown while the code of the children loads. */
  loading?: ReactNode
  /** Takes the place of the failure card. */
  fallback?: (retry: () => void, message: string) => ReactNode
  children: ReactNode
}

interface State {
  kind: 'none' | 'failed' | 'reloading'
  message: string
}

export class ChunkErrorBoundary extends Component<ChunkErrorBoundaryProps, State> {
  override state: State = { kind: 'none', message: '' }

  static getDerivedStateFromError(error: unknown): State {
    return {
      kind: 'failed',
      message: error instanceof Error ? error.message : i18n.t('baseUi.chunk.failedMessage'),
    }
  }

  override componentDidCatch(error: unknown) {
    if (!isChunkLoadError(error) || !markChunkReload(this.props.scope)) return
    this.setState({ kind: 'reloading' })
    location.reload()
  }

  override render() {
    const { scope, loading, fallback, children } = this.props
    const { kind, message } = this.state
    const retry = () => retryChunkScope(scope)
    switch (kind) {
      case 'none':
        if (loading === undefined) return children
        return (
          <Suspense fallback={loading}>
            {children}
            <Arrival scope={scope} />
          </Suspense>
        )
      case 'reloading':
        return <Reloading />
      case 'failed':
        return fallback ? fallback(retry, message) : <FailureCard retry={retry} message={message} />
    }
  }
}

/**
 * Mounts together with the loaded content, and only then may the page reload by itself again: forgetting earlier
 * would reload for ever where a load keeps failing.
 */
function Arrival({ scope }: { scope: string }) {
  useEffect(() => forgetChunkReload(scope), [scope])
  return null
}

function Reloading() {
  const { t } = useTranslation()
  return (
    <EmptyState
      icon={<Spinner />}
      title={t('baseUi.chunk.updatingTitle')}
      description={t('baseUi.chunk.updatingDescription')}
    />
  )
}

function FailureCard({ retry, message }: { retry: () => void; message: string }) {
  const { t } = useTranslation()
  return (
    <EmptyState
      tone="danger"
      icon={<CloudOff />}
      title={t('baseUi.chunk.failedTitle')}
      description={t('baseUi.chunk.failedDescription')}
    >
      {message && <pre className="kr-chunk-message">{message}</pre>}
      <Button leadingIcon={<RotateCw />} onClick={retry}>
        {t('common.reload')}
      </Button>
    </EmptyState>
  )
}
