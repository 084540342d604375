/*
 * Draws the row of open requests and takes commands for it from pointer, keys and context menu.
 * Which tabs are open and which one is active belongs to the caller; only the open menu is held
 * here. Selecting goes straight to the caller, while closing, however it is asked for, goes
 * through useClosingTabs, which calls onClose for a tab only when its changes are saved, given up
 * or absent. The question it may ask is drawn at the end of the row.
 */
import { type MouseEvent, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { RequestMark } from '../../request/request-mark'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { ContextMenu } from '../../ui-kit/context-menu'
import { IconButton } from '../../ui-kit/icon-button'
import { X } from '../../ui-kit/icons'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import { ScrollStrip } from '../../ui-kit/scroll-strip'
import type { WorkspaceTab } from '../tabs/open-tabs'
import { selectedTab } from '../tabs/selected-tab'
import { tabTarget } from '../tabs/tab-target'
import { useTabFace } from '../tabs/use-tab-face'
import { useClosingTabs } from './closing-tabs'
import './debug-tabs.css'
import { OpenTabsMenu } from './open-tabs-menu'
import { useIsTouched } from './unsaved'

interface DebugTabsProps {
  documentId: string
  tabs: WorkspaceTab[]
  activeId: string
  onSelect: (id: string) => void
  onClose: (id: string) => void
  /** At the end of the row. */
  children: ReactNode
}

/** The open requests, one of them in view. */
export function DebugTabs({ documentId, tabs, activeId, onSelect, onClose, children }: DebugTabsProps) {
  const { t } = useTranslation()
  // One menu serves the whole row: it remembers the tab it was opened on and the place of the
  // pointer, and undefined means closed.
  const [menu, setMenu] = useState<{ tab: WorkspaceTab; x: number; y: number }>()
  const { close, saveAndClose, question } = useClosingTabs(documentId, tabs, onClose)

  const step = (by: 1 | -1) => () => {
    // There is no way round the ends: with A, B and C open and C active, one step on gives index
    // 3, where there is no tab, and nothing is selected. If no tab matches `activeId`, the index
    // is -1, so a step forward leads to the first tab and a step back to none.
    const next = tabs[tabs.findIndex(({ id }) => id === activeId) + by]
    if (next) changeAndFocus(() => onSelect(next.id), selectedTab)
    return true
  }
  // The hook has to stay on the left of `&&`: on the right it would be skipped for an empty row,
  // and the order of hooks would change between renders.
  const isVisible = useKeepAliveVisible() && tabs.length > 0
  // Holding the key runs on through the tabs. Closing, below, does not ask for that, as one long
  // press could otherwise close several.
  useShortcut('tab.next', step(1), isVisible, { ignoreRepeat: false })
  useShortcut('tab.prev', step(-1), isVisible, { ignoreRepeat: false })
  const closeActive = () => {
    // Gives an empty list when no tab is active, and then no tab is closed.
    close(tabs.filter(({ id }) => id === activeId))
    return true
  }
  useShortcut('tab.close', closeActive, isVisible)

  return (
    <div className="kr-debug-tabs">
      {tabs.length > 0 && (
        <OpenTabsMenu documentId={documentId} tabs={tabs} activeId={activeId} onSelect={onSelect} />
      )}
      <ScrollStrip role="tablist" label={t('tabs.openEditors')} activeKey={activeId}>
        {tabs.map((tab) => (
          <Tab
            key={tab.id}
            documentId={documentId}
            tab={tab}
            isActive={tab.id === activeId}
            onSelect={() => onSelect(tab.id)}
            onClose={() => close([tab])}
            onMenu={({ clientX, clientY }) => setMenu({ tab, x: clientX, y: clientY })}
          />
        ))}
      </ScrollStrip>
      {children}
      {menu && (
        <ContextMenu
          open
          onOpenChange={(open) => !open && setMenu(undefined)}
          x={menu.x}
          y={menu.y}
          items={[
            { label: t('tabs.closeCurrent'), onSelect: () => close([menu.tab]) },
            { label: t('tabs.saveAndClose'), onSelect: () => saveAndClose([menu.tab]) },
            {
              label: t('tabs.closeOthers'),
              separator: true,
              // Compares ids, since the row may have been given new tab objects after the menu was
              // opened.
              onSelect: () => close(tabs.filter(({ id }) => id !== menu.tab.id)),
            },
            { label: t('tabs.closeAll'), onSelect: () => close(tabs) },
          ]}
        />
      )}
      {question}
    </div>
  )
}

interface TabProps {
  documentId: string
  tab: WorkspaceTab
  isActive: boolean
  onSelect: () => void
  onClose: () => void
  onMenu: (event: MouseEvent) => void
}

/**
 * Only the active tab can be reached with the Tab key; the others have a `tabIndex` of -1. Unsaved
 * changes are told twice, by an attribute for the styles and by hidden text for screen readers. A
 * click with the middle button, number 1, closes the tab just as its cross does.
 */
function Tab({ documentId, tab, isActive, onSelect, onClose, onMenu }: TabProps) {
  const { t } = useTranslation()
  const { label, description, method, protocol } = useTabFace(tab)
  const isTouched = useIsTouched(tabTarget(documentId, tab))
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu's actions have keys and buttons, too
    <div
      role="presentation"
      className="kr-debug-tab"
      data-preview={tab.preview || undefined}
      data-unsaved={isTouched || undefined}
      onContextMenu={(event) => {
        // Keeps the browser's own menu from opening over this one.
        event.preventDefault()
        onMenu(event)
      }}
      onAuxClick={({ button }) => button === 1 && onClose()}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        tabIndex={isActive ? 0 : -1}
        title={`${label}. ${description}`}
        onClick={onSelect}
      >
        <RequestMark method={method} protocol={protocol} />
        <span>{label}</span>
        {isTouched && <span className="kr-visually-hidden">{t('tabs.unsavedChanges')}</span>}
      </button>
      {/* A list of tabs holds nothing else; who uses no pointer has a key for it. */}
      <IconButton
        icon={<X />}
        label={t('tabs.closeTab', { label })}
        onClick={onClose}
        tabIndex={-1}
        aria-hidden="true"
      />
    </div>
  )
}
