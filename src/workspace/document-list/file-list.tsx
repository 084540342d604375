import { WorkspaceDocumentSelect } from '../documents/workspace-document-select'
import { WorkModeToggle } from '../work-mode-toggle'

export interface FileListProps {
  /** A rail of monograms. */
  collapsed?: boolean
  onSettings?: () => void
  onDataModel?: () => void
  onNewSpec?: () => void
  onImportSpec?: (file: File) => void
}

/** Holds the place of the list of open documents. */
export function FileList({ collapsed, onDataModel }: FileListProps) {
  return (
    <div style={{ padding: 12 }}>
      <WorkModeToggle collapsed={collapsed} onDataModel={onDataModel} />
      <WorkspaceDocumentSelect />
    </div>
  )
}
