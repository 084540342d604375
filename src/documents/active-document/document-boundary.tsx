import { ChunkErrorBoundary, type ChunkErrorBoundaryProps } from '../../ui-kit/chunk-error-boundary'
import { useActiveSpec } from './active-spec'

/** Around a view of the active document: should it fail over what stands there, it comes back with the next text. */
export function DocumentBoundary(props: Omit<ChunkErrorBoundaryProps, 'shows'>) {
  const document = useActiveSpec((spec) => spec.document)
  return <ChunkErrorBoundary {...props} shows={document} />
}
