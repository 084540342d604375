/*
 * Picks one of four placeholders: loading, failed, loaded without usable operations, or no
 * document at all. The order of the checks decides which one wins when several could apply.
 */
import { EmptyState } from '../ui-kit/empty-state'
import { FileWarning } from '../ui-kit/icons'
import { Spinner } from '../ui-kit/spinner'
import { useText } from './localization'
import type { ApiReference } from './model/load-api-reference'

interface ViewerStateProps {
  reference: ApiReference | undefined
  isLoading: boolean
}

/** What stands in the place of a reference. */
export function ViewerState({ reference, isLoading }: ViewerStateProps) {
  const text = useText()
  // Comes first, so that an error still held from before is not shown during a new load.
  if (isLoading) {
    return (
      <div className="kre-oas-loading" role="status" aria-label={text('Loading')}>
        <Spinner size="lg" />
        {text('Loading API documentation…')}
      </div>
    )
  }
  if (reference?.error) {
    return (
      <EmptyState
        tone="danger"
        icon={<FileWarning />}
        title={text('Failed to load API document')}
        description={text(reference.error.message)}
      />
    )
  }
  // Operations are not counted here: any reference without an error gets the first text, so render
  // this only when there is nothing to draw.
  return reference ? (
    <EmptyState
      icon="{}"
      title={text('No API operations')}
      description={text('The OpenAPI document does not contain any usable path operations.')}
    />
  ) : (
    <EmptyState
      icon="{}"
      title={text('No API document')}
      description={text('No OpenAPI document was provided.')}
    />
  )
}
