import { useEffect, useState } from 'react'
import { inSteps } from '../../base/steps'
import type { OpenApiDocument } from '../../openapi/document'
import { normalizeSpecForPreview, preparePreview } from '../../reference/model/normalize-for-preview'

/** The document as the viewer can draw it; until a newer one is ready, the one before. */
export function usePreviewSpec(document: OpenApiDocument | null): OpenApiDocument | null {
  const [spec, setSpec] = useState<OpenApiDocument | null>(null)
  useEffect(() => {
    if (!document) return setSpec(null)
    let isCurrent = true
    inSteps(preparePreview(document)).then(() => {
      if (isCurrent) setSpec(normalizeSpecForPreview(document))
    })
    return () => {
      isCurrent = false
    }
  }, [document])
  return spec
}
