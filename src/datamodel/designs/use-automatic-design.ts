import { useEffect } from 'react'
import { useAiBackend } from '../../ai/ai-backend'
import { fingerprint } from '../../base/fingerprint'
import { useFrozenDocuments } from '../../documents/use-document-store'
import { activeDocument, isBlank } from '../../documents/workspace-document'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import type { DialectId } from '../core/sql/dialects'
import type { DesignRecord } from './design-history'
import { runDesign, wasSent } from './design-runs'
import { designKey } from './designs-store'

const pause = 8000

/** Has a new version designed when the document has changed and then rested, while this is looked at. */
export function useAutomaticDesign(documentId: string, dialect: DialectId, design?: DesignRecord): void {
  const isShown = useKeepAliveVisible()
  const text = useFrozenDocuments((state) => activeDocument(state)?.value ?? '')
  const { autoUpdate = false, sourceFingerprint } = design ?? {}
  useEffect(() => {
    if (!isShown || !autoUpdate || isBlank(text) || wasSent(designKey(documentId, dialect), text)) return
    const timer = setTimeout(() => {
      // Nobody has asked for the dialog that connects one.
      const hasModel = useAiBackend.getState().backend?.kind !== 'none'
      if (hasModel && fingerprint(text) !== sourceFingerprint) void runDesign(documentId, dialect)
    }, pause)
    return () => clearTimeout(timer)
  }, [isShown, autoUpdate, text, documentId, dialect, sourceFingerprint])
}
