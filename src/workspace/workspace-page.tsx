/*
 * Shows a title bar, the mode navigation and a placeholder where the workspace will be. Mounting
 * starts the bootstrap of the document store; the title bar then follows the name and the dirty
 * flag of the active document.
 */
import { Hammer } from 'lucide-react'
import { useEffect } from 'react'
import { useShallow } from 'zustand/shallow'
import { DesktopTitleBar } from '../platform/title-bar/desktop-title-bar'
import { EmptyState } from '../ui-kit/empty-state'
import { bootstrapWorkspace, useDocumentStore } from './documents/use-document-store'
import { WorkModeToggle } from './work-mode-toggle'

/** Holds the place of the workspace until it is built. */
export function WorkspacePage() {
  // The selector builds a new object on each run. Without the shallow comparison every run would
  // look like a change, even with the same name and flag.
  const { name, dirty } = useDocumentStore(
    useShallow(({ documents, activeId }) => {
      // While no document matches the active id, both values are undefined.
      const active = documents.find(({ id }) => id === activeId)
      return { name: active?.name, dirty: active?.dirty }
    }),
  )
  // An effect may return nothing but a cleanup function, so void drops the result of the call.
  useEffect(() => void bootstrapWorkspace(), [])
  return (
    <div style={{ display: 'flex', flexDirection: 'column', height: '100%' }}>
      <DesktopTitleBar title={name} dirty={dirty} />
      <div style={{ display: 'flex', flex: 1 }}>
        <aside style={{ width: 232, padding: 12, background: 'var(--color-surface-subtle)' }}>
          <WorkModeToggle />
        </aside>
        <main style={{ flex: 1, display: 'grid', placeItems: 'center' }}>
          <EmptyState
            icon={<Hammer />}
            title="The workspace is still being built"
            description="Here you will design, test and document your API."
          />
        </main>
      </div>
    </div>
  )
}
