import { useEffect, useRef } from 'react'
import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { getOperation } from '../../openapi/path-item'
import type { SpecleafHandle } from '../../reference'

const pause = 80
const attempts = 15

/**
 * Scrolls the viewer that gets the answered reference to the wanted operation, as soon as it can: its code or the
 * document may still be loading.
 */
export function useSpecPreview(document: OpenApiDocument | null, wanted: EndpointLocation | undefined) {
  const viewer = useRef<SpecleafHandle>(null)
  const reached = useRef(wanted)

  useEffect(() => {
    if (!wanted || !document || reached.current === wanted) return
    const { path, method } = wanted
    const id = getOperation(document.paths?.[path], method)?.operationId ?? `${method}:${path}`
    let timer: ReturnType<typeof setTimeout> | undefined
    const attempt = (left: number) => {
      if (viewer.current?.selectOperation(id)) reached.current = wanted
      else if (left > 0) timer = setTimeout(attempt, pause, left - 1)
    }
    attempt(attempts)
    return () => clearTimeout(timer)
  }, [wanted, document])

  return viewer
}
