import { Component, type ReactNode, Suspense, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { i18n } from '../locales/i18n'
import { Button } from './button'
import { forgetChunkReload, isChunkLoadError, markChunkReload, untilReachable } from './chunk-reload'
import { EmptyState } from './empty-state'
import { CloudOff, RotateCw, TriangleAlert } from './icons'
import { LineDown } from './line-down'
import { Spinner } from './spinner'
import './chunk-error-boundary.css'

export interface ChunkErrorBoundaryProps {
  /** Names the part of the screen: each reloads the page by itself only once. */
  scope: string
  /** What the children show. Should they fail over it, they get another chance as soon as there is something else. */
  shows?: unknown
  /** Shown while the code of the children loads. */
  loading?: ReactNode
  /** Takes the place of the failure card. */
  fallback?: (retry: () => void, message: string) => ReactNode
  children: ReactNode
}

interface State {
  kind: 'none' | 'failed' | 'reloading' | 'cut-off'
  message: string
  shows?: unknown
}

export class ChunkErrorBoundary extends Component<ChunkErrorBoundaryProps, State> {
  override state: State = { kind: 'none', message: '' }
  #isGone = false

  static getDerivedStateFromProps({ shows }: ChunkErrorBoundaryProps, state: State): State | null {
    if (shows === state.shows) return null
    return state.kind === 'failed' ? { kind: 'none', message: '', shows } : { ...state, shows }
  }

  static getDerivedStateFromError(error: unknown): State {
    return {
      kind: 'failed',
      message: error instanceof Error ? error.message : i18n.t('baseUi.chunk.failedMessage'),
    }
  }

  override componentDidCatch(error: unknown) {
    if (isChunkLoadError(error) && markChunkReload(this.props.scope)) void this.#reload()
  }

  override componentDidMount() {
    this.#isGone = false
  }

  override componentWillUnmount() {
    this.#isGone = true
  }

  async #reload() {
    this.setState({ kind: 'reloading' })
    await untilReachable(() => this.setState({ kind: 'cut-off' }))
    // Whoever works somewhere else by now is not to be disturbed.
    if (this.#isGone) forgetChunkReload(this.props.scope)
    else location.reload()
  }

  override render() {
    const { scope, shows, loading, fallback, children } = this.props
    const { kind, message } = this.state
    const retry = () => {
      forgetChunkReload(scope)
      void this.#reload()
    }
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
      case 'cut-off':
        return <LineDown />
      case 'failed':
        if (fallback) return fallback(retry, message)
        return shows === undefined || isChunkLoadError(message) ? (
          <FailureCard retry={retry} message={message} />
        ) : (
          <ContentCard />
        )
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

/** No reload would help: what is shown has to change. */
function ContentCard() {
  const { t } = useTranslation()
  return (
    <EmptyState
      tone="danger"
      size="compact"
      icon={<TriangleAlert />}
      title={t('baseUi.chunk.contentTitle')}
      description={t('baseUi.chunk.contentDescription')}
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
