import { fingerprint } from '../../base/fingerprint'
import type { DocumentRevision } from '../../chat/model/document-revisions'

/** Tells which state of a document something was made for. */
export interface SpecRevision {
  version: number
  fingerprint: string
}

/** The states of a document as one conversation counts them, and the steps that the assistant had a part in. */
export function trackSpecRevision(readText: () => string) {
  let version = 0
  let known: { text: string; fingerprint: string } | undefined
  const revisionsRef: { current: DocumentRevision[] } = { current: [] }
  let held = ''

  return {
    revisionsRef,

    /** Looked at when somebody asks and not with every key: a large document takes its time. */
    get specRevision(): SpecRevision {
      const text = readText()
      if (known?.text !== text) {
        known = { text, fingerprint: fingerprint(text) }
        if (held && held !== known.fingerprint) version++
        held = known.fingerprint
      }
      return { version, fingerprint: held }
    },

    /** Takes over a stored state or a step that the assistant has taken, before or after the text follows. */
    commitRevision(step: Partial<SpecRevision> & { revisions?: DocumentRevision[] }) {
      version = step.version ?? 0
      held = step.fingerprint ?? ''
      known = undefined
      revisionsRef.current = step.revisions ?? []
    },
  }
}

export type SpecRevisionTracker = ReturnType<typeof trackSpecRevision>
