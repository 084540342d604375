import { useEffect, useRef, useState } from 'react'
import { inQuiet, inSteps } from '../base/steps'
import { loadReferenceDocument } from './load-document'
import { type ApiReference, loadApiReference } from './model/load-api-reference'
import { findFields, type ViewerNavigation, viewerNavigation } from './model/navigation'

const patience = 300
const nothing: ViewerNavigation = {
  tree: [],
  operations: [],
  operationOf: () => undefined,
  guides: [],
  headingPlace: () => undefined,
}

interface Loaded {
  /** Undefined for a document that is still being checked. */
  from: unknown
  autoUpgrade: boolean
  reference: ApiReference
  navigation: ViewerNavigation
}

/**
 * The document as last loaded, and whether a newer input is on its way. While somebody edits a document, its
 * reference thus stays in view, and in its place, until the next one is there.
 */
export function useReferenceDocument(input: unknown, autoUpgrade: boolean) {
  const isGiven = input !== null && input !== undefined
  const [loaded, setLoaded] = useState<Loaded>()
  const turn = useRef(Promise.resolve())

  useEffect(() => {
    if (!isGiven) return setLoaded(undefined)
    let isCurrent = true
    const show = async (reference: ApiReference, from?: unknown) => {
      const navigation = await inSteps(viewerNavigation(reference))
      if (!isCurrent) return
      setLoaded({ from, autoUpgrade, reference, navigation })
      // After the checked document none may come that was to be shown until then.
      isCurrent = from === undefined
    }
    // A large document takes seconds to check and upgrade; until then it is shown as it stands, if it can be.
    const showUnchecked = async () => {
      const unchecked = await loadApiReference(input, { autoUpgrade: false })
      if (!unchecked.error) void show(unchecked)
    }
    const waiting = autoUpgrade ? setTimeout(showUnchecked, patience) : undefined
    turn.current = turn.current.then(async () => {
      // Whoever edits a large document changes it faster than it is checked.
      if (!isCurrent) return
      const reference = await loadReferenceDocument(input, autoUpgrade)
      clearTimeout(waiting)
      void show(reference, input)
    })
    return () => {
      isCurrent = false
      clearTimeout(waiting)
    }
  }, [input, autoUpgrade, isGiven])

  // The first search need not wait for them then.
  useEffect(() => {
    let isShown = loaded !== undefined
    if (loaded) void inQuiet(findFields(loaded.navigation), () => isShown)
    return () => {
      isShown = false
    }
  }, [loaded])

  return {
    reference: isGiven ? loaded?.reference : undefined,
    navigation: (isGiven && loaded?.navigation) || nothing,
    isLoading: isGiven && !(loaded?.from === input && loaded.autoUpgrade === autoUpgrade),
  }
}
