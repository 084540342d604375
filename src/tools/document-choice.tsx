/*
 * Settles which document a tool works on and offers a menu to change it. The hook keeps the user's
 * choice, drops it when another document becomes active, and falls back when the chosen one is no
 * longer a candidate.
 */
import { useState } from 'react'
import { DocumentMenu } from '../documents/document-menu'
import { type DocumentSummary, selectDocumentSummaries } from '../documents/document-summaries'
import { useReadDocument } from '../documents/read-document'
import { useFrozenDocuments } from '../documents/use-document-store'
import { Button } from '../ui-kit/button'

/** Which document a tool is about: the active one, until the tool is given another. */
export function useDocumentChoice(isCandidate: (document: DocumentSummary) => boolean) {
  const candidates = useFrozenDocuments(selectDocumentSummaries).filter(isCandidate)
  const activeId = useFrozenDocuments((state) => state.activeId)
  const [chosenId, choose] = useState('')
  const [followedId, setFollowedId] = useState(activeId)
  // State is set during rendering, so React renders again before any child sees the old choice.
  // Storing `activeId` first ends the repetition.
  if (activeId !== followedId) {
    setFollowedId(activeId)
    choose('')
  }
  const find = (id: string | null) => candidates.find((document) => document.id === id)
  // The user's choice comes first, then the active document, then the first candidate.
  const chosen = find(chosenId) ?? find(activeId) ?? candidates[0]
  const id = chosen?.id ?? ''
  // Keeps the fallback as the choice, so it stays put when the candidates change order.
  if (id !== chosenId) choose(id)
  return { candidates, chosen, choose, read: useReadDocument(id) }
}

interface DocumentSelectProps {
  label: string
  choice: Pick<ReturnType<typeof useDocumentChoice>, 'candidates' | 'chosen' | 'choose'>
  /** Stands there while there is no document to choose. */
  placeholder: string
}

export function DocumentSelect({ label, choice, placeholder }: DocumentSelectProps) {
  const { candidates, chosen, choose } = choice
  if (!chosen) {
    return (
      <Button variant="ghost" size="xs" disabled>
        {placeholder}
      </Button>
    )
  }
  return <DocumentMenu label={label} documents={candidates} chosenId={chosen.id} onSelect={choose} />
}
