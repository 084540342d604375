import { lazy, useState } from 'react'
import { ChunkErrorBoundary } from '../ui-kit/chunk-error-boundary'
import type { ScanDialogProps } from './scan/scan-dialog'

const ScanDialog = lazy(() => import('./scan/scan-dialog'))

/** Makes a document of the source code of a project. What it needs for that loads when it first opens. */
export function CodeScanDialog(props: ScanDialogProps) {
  const [wasOpened, setWasOpened] = useState(props.open)
  if (props.open && !wasOpened) setWasOpened(true)
  return (
    wasOpened && (
      <ChunkErrorBoundary scope="code-scan" loading={null}>
        <ScanDialog {...props} />
      </ChunkErrorBoundary>
    )
  )
}
