/*
 * Tells whether the text of the active document, once settled, still has the fingerprint that its
 * design was made from.
 */
import { fingerprint } from '../../base/fingerprint'
import { useFrozenDocuments } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { useDebouncedValue } from '../../platform/files/use-debounced-value'
import type { DesignRecord } from './design-history'

/** The active document has changed since its design was made. */
export function useIsStale(design: DesignRecord | undefined): boolean {
  const id = useFrozenDocuments((state) => state.activeId)
  // Without a design the selector gives a constant, so typing causes no render here.
  const text = useFrozenDocuments((state) => (design && activeDocument(state)?.value) ?? '')
  const settled = useDebouncedValue(text, 150, id)
  return design !== undefined && fingerprint(settled) !== design.sourceFingerprint
}
