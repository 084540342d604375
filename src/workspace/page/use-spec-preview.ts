import { useEffect, useRef, useState } from 'react'
import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { getOperation } from '../../openapi/path-item'
import type { SpecleafHandle } from '../../reference'

const pause = 80
const attempts = 15

/** Scrolls the preview to an operation, as soon as the preview has it: its code or the document may still be loading. */
export function useSpecPreview(document: OpenApiDocument | null) {
  const previewRef = useRef<SpecleafHandle>(null)
  const [wanted, setWanted] = useState<EndpointLocation>()

  useEffect(() => {
    if (!wanted || !document) return
    const { path, method } = wanted
    const id = getOperation(document.paths?.[path], method)?.operationId ?? `${method}:${path}`
    let timer: ReturnType<typeof setTimeout> | undefined
    const attempt = (left: number) => {
      if (previewRef.current?.selectOperation(id)) setWanted(undefined)
      else if (left > 0) timer = setTimeout(attempt, pause, left - 1)
    }
    attempt(attempts)
    return () => clearTimeout(timer)
  }, [wanted, document])

  return { previewRef, showOperation: setWanted }
}
