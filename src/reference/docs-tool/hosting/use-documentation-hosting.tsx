import type { ReactNode } from 'react'

/**
 * Publishes the active document. `controls` stand in the tool's toolbar, before its download menu; `bar` stands below
 * the toolbar and is nothing while there is nothing to tell.
 */
export function useDocumentationHosting(): { controls: ReactNode; bar: ReactNode } {
  return { controls: null, bar: null }
}
