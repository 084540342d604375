import { useEffect, useEffectEvent, useRef } from 'react'
import type { EndpointLocation } from '../../openapi/move-operation'
import { isSameOperation } from '../../openapi/operation-ref'
import { currentOperation } from './current-operation'

/**
 * Leads a view to the operation that somebody has chosen in another tool meanwhile. Without a new choice its reader goes
 * on where they were.
 */
export function useSelection(
  isVisible: boolean,
  show: (place: EndpointLocation) => (() => void) | undefined,
) {
  const known = useRef<EndpointLocation>(undefined)
  const showNow = useEffectEvent(show)
  useEffect(() => {
    const place = currentOperation()
    const isKnown = !place || isSameOperation(known.current, place)
    known.current = place
    return isVisible && !isKnown ? showNow(place) : undefined
  }, [isVisible])
}
