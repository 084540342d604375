import { useEffect, useState } from 'react'
import { loadReferenceDocument } from './load-document'
import { type ApiReference, loadApiReference } from './model/load-api-reference'

const patience = 300

/**
 * The document as last loaded, and whether a newer input is on its way. While somebody edits a document, its
 * reference thus stays in view, and in its place, until the next one is there.
 */
export function useReferenceDocument(input: unknown, autoUpgrade: boolean) {
  const isGiven = input !== null && input !== undefined
  const [loaded, setLoaded] = useState<{ from: unknown; autoUpgrade: boolean; reference: ApiReference }>()

  useEffect(() => {
    if (!isGiven) return setLoaded(undefined)
    let isCurrent = true
    const show = (from: unknown) => (reference: ApiReference) => {
      if (isCurrent) setLoaded({ from, autoUpgrade, reference })
    }
    // A large document takes seconds to check and upgrade; until then it is shown as it stands, if it can be.
    const waiting = setTimeout(async () => {
      const unchecked = await loadApiReference(input, { autoUpgrade: false })
      if (!unchecked.error) show(undefined)(unchecked)
    }, patience)
    loadReferenceDocument(input, autoUpgrade).then((reference) => {
      clearTimeout(waiting)
      show(input)(reference)
    })
    return () => {
      isCurrent = false
      clearTimeout(waiting)
    }
  }, [input, autoUpgrade, isGiven])

  return {
    reference: isGiven ? loaded?.reference : undefined,
    isLoading: isGiven && !(loaded?.from === input && loaded.autoUpgrade === autoUpgrade),
  }
}
