/*
 * Lays out the workspace: a title bar on top, a split of sidebar and work area below it, and the
 * footer at the end. What `useSidebar` returns decides the sizes of the split, whether its handle
 * is drawn and where the collapse button stands. A page given as a function receives that button
 * when the sidebar doesn't take it. The name of the active document labels both the title bar and
 * the main region, with the name of the open tool in its place while there is none.
 */
import { type ReactNode, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation } from 'react-router'
import { errorText } from '../../base/error-text'
import { EnvironmentDialogHost } from '../../documents/environment/environment-dialog-host'
import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { openSettings as openSettingsDialog } from '../../platform/open-settings'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { DesktopTitleBar } from '../../platform/title-bar/desktop-title-bar'
import { resumePublishing } from '../../reference/docs-tool/hosting/publishing'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { IconButton } from '../../ui-kit/icon-button'
import { PanelLeftClose, PanelLeftOpen } from '../../ui-kit/icons'
import { SkipLink } from '../../ui-kit/skip-link'
import { SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { useArrival } from '../../ui-kit/use-arrival'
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
  /**
   * Not read here: it travels in `listActions` through the sidebar to its file list.
   */
  onDataModel?: () => void
  /**
   * Serves both the sidebar and the `view.settings` shortcut. Without it the platform's settings
   * dialog opens.
   */
  onSettings?: () => void
}

/** The frame of the workspace: documents on the left, the work area with its tools, the bottom panel, the footer. */
export function MainLayout({ children, onSettings = openSettingsDialog, ...listActions }: MainLayoutProps) {
  const { t } = useTranslation()
  const sidebar = useSidebar()
  const place = usePlaceName()
  // Looked up through a function when the toggle is done, because the button may have been mounted
  // anew in its other place and the old element be gone.
  const toggle = useRef<HTMLButtonElement>(null)
  const stage = useArrival(useLocation().pathname)

  // The empty list ties this to mounting. A failure is only logged, so the layout is drawn whether
  // or not publishing resumes.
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
  // The button goes to one place at a time: a sidebar that is collapsed or makes way takes it, and
  // a function in `children` then gets null. Equal minimum and maximum pin the collapsed sidebar
  // to 52px, and its handle is left out, so there is nothing to drag.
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
            <main
              ref={stage}
              tabIndex={-1}
              id="korrindal-body-stage"
              className="kr-body-stage"
              aria-label={place}
            >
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
  const isDirty = useDocumentStore((state) => activeDocument(state)?.dirty)
  return <DesktopTitleBar title={usePlaceName()} dirty={isDirty} />
}

/** The document's name, or that of the tool while there is none. */
function usePlaceName(): string {
  const { t } = useTranslation()
  // Selects the name alone, so other changes to the document don't draw the callers anew.
  const name = useDocumentStore((state) => activeDocument(state)?.name)
  const { pathname } = useLocation()
  // The first page whose path begins the address wins, so the order of `toolPages` decides where
  // one path begins another.
  const tool = toolPages.find(({ path }) => pathname.startsWith(path))
  // Only a missing name falls through to the tool; `??` lets an empty one pass.
  return name ?? t(tool ? `shell.tools.${tool.name}.label` : 'shell.sidebar.apiWorkspace')
}
