import type { ReactNode } from 'react'
import { DesktopTitleBar } from '../../platform/title-bar/desktop-title-bar'
import { FileList } from '../document-list/file-list'

export interface MainLayoutProps {
  /** The page's content; a function gets the button that collapses the sidebar. */
  children: ReactNode | ((collapseButton: ReactNode) => ReactNode)
  /** Lies over the content: the debugger. */
  overlay?: ReactNode
  onDataModel?: () => void
  onSettings?: () => void
  /** Absent while the page refuses new documents. */
  onNewSpec?: () => void
  onImportSpec?: (file: File) => void
}

/** Holds the place of the frame around the workspace. */
export function MainLayout({ children, overlay, ...actions }: MainLayoutProps) {
  return (
    <div style={{ display: 'flex', flexDirection: 'column', height: '100%' }}>
      <DesktopTitleBar />
      <div style={{ display: 'flex', flex: 1, minHeight: 0 }}>
        <div style={{ width: 232 }}>
          <FileList {...actions} />
        </div>
        <div style={{ position: 'relative', flex: 1, minWidth: 0 }}>
          {typeof children === 'function' ? children(null) : children}
          {overlay}
        </div>
      </div>
    </div>
  )
}
