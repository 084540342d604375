import { useRef } from 'react'
import { lookAt } from '../../documents/active-document/current-operation'
import { useSelection } from '../../documents/active-document/use-selection'
import { isSameOperation } from '../../openapi/operation-ref'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import type { SpecleafHandle } from '../specleaf'

const pause = 80
const attempts = 15

/** Leads the viewer to the operation that was chosen in another tool, and tells the others what its reader chooses. */
export function useCurrentOperation() {
  const viewer = useRef<SpecleafHandle>(null)
  useSelection(useKeepAliveVisible(), (place) => {
    if (isSameOperation(viewer.current?.getSelectedOperation(), place)) return undefined
    let timer: ReturnType<typeof setTimeout>
    // Its code or the document may still be on their way.
    const attempt = (left: number) => {
      const operation = viewer.current?.getOperations().find((shown) => isSameOperation(shown, place))
      if (operation) viewer.current!.selectOperation(operation.id)
      else if (left > 0) timer = setTimeout(attempt, pause, left - 1)
    }
    attempt(attempts)
    return () => clearTimeout(timer)
  })
  return { ref: viewer, onOperationChange: lookAt }
}
