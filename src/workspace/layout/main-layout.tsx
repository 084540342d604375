import { PanelLeftClose, PanelLeftOpen } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation } from 'react-router'
import { useShallow } from 'zustand/react/shallow'
import { errorText } from '../../base/error-text'
import type { DocumentStore } from '../../documents/document-state'
import { EnvironmentDialogHost } from '../../documents/environment/environment-dialog-host'
import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { openSettings as openSettingsDialog } from '../../platform/open-settings'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { DesktopTitleBar } from '../../platform/title-bar/desktop-title-bar'
import { resumePublishing } from '../../reference/docs-tool/hosting/publishing'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { IconButton } from '../../ui-kit/icon-button'
import { SkipLink } from '../../ui-kit/skip-link'
import { SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { toolPages } from '../tool-pages'
import { Footer } from './footer'
import { ResizableSplit } from './resizable-split'
import { Sidebar } from './sidebar'
import { StoreError } from './store-error'
import { TerminalSplit } from './terminal-split'
import { ToolDrawerHost } from './tool-drawer-host'
import { useScriptsNotice } from './use-scripts-notice'
import { useSidebar } from './use-sidebar'
import './main-layout.css'

export interface MainLayoutProps {
  /** The page's content; a function gets the button that collapses the sidebar, while there is one. */
  children: ReactNode | ((collapseButton: ReactNode) => ReactNode)
  onDataModel?: () => void
  onSettings?: () => void
}

/** The frame of the workspace: documents on the left, the work area with its tools, the bottom panel, the footer. */
export function MainLayout({ children, onSettings = openSettingsDialog, ...listActions }: MainLayoutProps) {
  const { t } = useTranslation()
  const sidebar = useSidebar()
  const toggle = useRef<HTMLButtonElement>(null)
  const stage = useRef<HTMLElement>(null)

  // What had the keyboard went with the page before, such as the button that opened a file.
  useEffect(() => {
    const isByKeyboard = document.documentElement.dataset.focusNavigation === 'keyboard'
    if (isByKeyboard && document.activeElement === document.body) stage.current!.focus()
  }, [])

  useEffect(() => {
    resumePublishing().catch((error) => console.error('[publishing]', errorText(error)))
  }, [])
  useScriptsNotice()
  useShortcut('view.settings', () => {
    onSettings()
    return true
  })

  const Icon = sidebar.isCollapsed ? PanelLeftOpen : PanelLeftClose
  const collapseButton = (
    <IconButton
      ref={toggle}
      icon={<Icon className="kr-directional" />}
      label={t(sidebar.isCollapsed ? 'shell.nav.expand' : 'shell.nav.collapse')}
      aria-expanded={!sidebar.isCollapsed}
      // It stands elsewhere then.
      onClick={() => changeAndFocus(sidebar.toggle, () => toggle.current)}
    />
  )
  // Else it stands beside the document's name, which requests cover.
  const standsInSidebar = sidebar.isCollapsed || sidebar.makesWay
  return (
    <div className="kr-main-layout">
      <SkipLink content={stage} />
      <DocumentTitleBar />
      <ResizableSplit
        className="kr-main-split"
        panels={[
          { id: 'navigation', minSize: '52px', maxSize: sidebar.isCollapsed ? '52px' : '320px' },
          { id: 'workspace', minSize: '700px' },
        ]}
        size={sidebar.size}
        defaultSizes={sidebar.defaultSizes}
        onResizeEnd={sidebar.settle}
      >
        <SplitterPanel id="navigation" className="kr-main-navigation">
          <Sidebar
            {...listActions}
            isCollapsed={sidebar.isCollapsed}
            toggle={standsInSidebar && collapseButton}
            onSettings={onSettings}
          />
        </SplitterPanel>
        {!sidebar.isCollapsed && (
          <SplitterHandle id="navigation:workspace" label={t('shell.nav.resizeNavAria')} />
        )}
        <SplitterPanel id="workspace" className="kr-main-workspace">
          <TerminalSplit>
            <main ref={stage} tabIndex={-1} id="korrindal-body-stage" className="kr-body-stage">
              <StoreError />
              <div className="kr-body-content">
                {typeof children === 'function'
                  ? children(standsInSidebar ? null : collapseButton)
                  : children}
                <ToolDrawerHost />
                <EnvironmentDialogHost />
              </div>
            </main>
          </TerminalSplit>
        </SplitterPanel>
      </ResizableSplit>
      <Footer />
    </div>
  )
}

/** Drawn anew when the name or the mark of unsaved changes does, not with every key. */
function DocumentTitleBar() {
  const { t } = useTranslation()
  const { name, dirty } = useDocumentStore(useShallow(activeTitle))
  const { pathname } = useLocation()
  const tool = toolPages.find(({ path }) => pathname.startsWith(path))
  const place = tool ? `shell.tools.${tool.name}.label` : 'shell.sidebar.apiWorkspace'
  return <DesktopTitleBar title={name ?? t(place)} dirty={dirty} />
}

function activeTitle(state: DocumentStore) {
  const { name, dirty } = activeDocument(state) ?? {}
  return { name, dirty }
}
