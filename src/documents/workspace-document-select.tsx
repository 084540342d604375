import { ChevronDown } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/shallow'
import { Button } from '../ui-kit/button'
import { DropdownMenu } from '../ui-kit/dropdown-menu'
import { useDocumentStore } from './use-document-store'

interface WorkspaceDocumentSelectProps {
  compact?: boolean
  /** Stands in a title, at full size whatever `compact` says. */
  title?: boolean
}

/** Picks the active document among the open ones. */
export function WorkspaceDocumentSelect({ compact = false, title = false }: WorkspaceDocumentSelectProps) {
  const { t } = useTranslation()
  const activeId = useDocumentStore((state) => state.activeId)
  const select = useDocumentStore((state) => state.select)
  // Plain texts compare equal while the user types into a document.
  const ids = useDocumentStore(useShallow((state) => openDocuments(state).map(({ id }) => id)))
  const names = useDocumentStore(useShallow((state) => openDocuments(state).map(({ name }) => name)))
  if (ids.length === 0) return null

  const current = t('shell.sidebar.currentDocument')
  const activeName = names[ids.indexOf(activeId ?? '')]
  return (
    <DropdownMenu
      ariaLabel={current}
      value={activeId ?? undefined}
      items={ids.map((value, index) => ({ value, label: names[index] }))}
      onSelect={select}
      trigger={
        <Button variant="ghost" size={compact && !title ? 'xs' : 'sm'} title={activeName ?? current}>
          {activeName ?? current}
          <ChevronDown aria-hidden />
        </Button>
      }
    />
  )
}

const openDocuments = ({ documents }: ReturnType<typeof useDocumentStore.getState>) =>
  documents.filter(({ closed }) => !closed)
