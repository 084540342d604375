import { useRef } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { useDocumentStore } from '../documents/use-document-store'
import { useShortcut } from '../platform/shortcuts/use-shortcut'

/** Starts a new API from the pages that have no document of their own; the workspace handles the keys itself. */
export function NewRequestShortcut() {
  const { pathname } = useLocation()
  const navigate = useNavigate()
  const creating = useRef(false)

  async function create() {
    const { ready, activeId: before, create } = useDocumentStore.getState()
    if (creating.current || !ready) return
    creating.current = true
    await create()
    creating.current = false
    const { error, activeId } = useDocumentStore.getState()
    if (!error && activeId && activeId !== before) void navigate('/spec')
  }

  useShortcut(
    'file.newRequest',
    () => {
      void create()
      return true
    },
    pathname === '/' || pathname === '/quality',
  )
  return null
}
