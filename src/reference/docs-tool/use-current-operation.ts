import { useEffect, useRef } from 'react'
import { currentOperation, lookAt } from '../../documents/active-document/current-operation'
import type { EndpointLocation } from '../../openapi/move-operation'
import { isSameOperation } from '../../openapi/operation-ref'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import type { SpecleafHandle } from '../specleaf'

const pause = 80
const attempts = 15

/** Leads the viewer to the operation that another tool has shown, and tells the others where the reader is. */
export function useCurrentOperation() {
  const viewer = useRef<SpecleafHandle>(null)
  const isVisible = useKeepAliveVisible()
  /** What the viewer shows on its way there is not what the reader has chosen. */
  const wanted = useRef<EndpointLocation>(undefined)

  useEffect(() => {
    if (!isVisible) return
    const place = currentOperation()
    if (!place || isSameOperation(viewer.current?.getSelectedOperation(), place)) return
    wanted.current = place
    let timer: ReturnType<typeof setTimeout>
    // Its code or the document may still be on their way.
    const attempt = (left: number) => {
      const operation = viewer.current?.getOperations().find((shown) => isSameOperation(shown, place))
      if (operation && viewer.current!.selectOperation(operation.id)) return
      if (left > 0) timer = setTimeout(attempt, pause, left - 1)
      else wanted.current = undefined
    }
    attempt(attempts)
    return () => clearTimeout(timer)
  }, [isVisible])

  return {
    ref: viewer,
    onActiveOperationChange(operation: EndpointLocation) {
      if (wanted.current && !isSameOperation(wanted.current, operation)) return
      wanted.current = undefined
      if (!viewer.current?.isAtTop()) lookAt(operation)
    },
  }
}
