import { Tabs } from '@ark-ui/react/tabs'
import { X } from 'lucide-react'
import { type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { RequestMark } from '../../request/request-mark'
import { ContextMenu } from '../../ui-kit/context-menu'
import { IconButton } from '../../ui-kit/icon-button'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import type { WorkspaceTab } from '../tabs/open-tabs'
import './debug-tabs.css'
import { useTabFace } from './use-tab-face'

interface DebugTabsProps {
  tabs: WorkspaceTab[]
  activeId: string
  onSelect: (id: string) => void
  onClose: (id: string) => void
  /** The active request. */
  children: ReactNode
}

/** The open requests, one of them in view. */
export function DebugTabs({ tabs, activeId, onSelect, onClose, children }: DebugTabsProps) {
  const { t } = useTranslation()
  const [menu, setMenu] = useState<{ id: string; x: number; y: number }>()
  const closeAll = (ids: string[]) => {
    for (const id of ids) onClose(id)
  }

  const step = (by: 1 | -1) => () => {
    const next = tabs[tabs.findIndex(({ id }) => id === activeId) + by]
    if (next) onSelect(next.id)
    return next !== undefined
  }
  const isVisible = useKeepAliveVisible()
  useShortcut('tab.next', step(1), isVisible, { ignoreRepeat: false })
  useShortcut('tab.prev', step(-1), isVisible, { ignoreRepeat: false })
  const closeActive = () => {
    onClose(activeId)
    return true
  }
  useShortcut('tab.close', closeActive, isVisible)

  return (
    <Tabs.Root
      className="kr-debug-tabs"
      value={activeId}
      activationMode="manual"
      onValueChange={({ value }) => onSelect(value)}
    >
      <Tabs.List aria-label={t('tabs.openEditors')}>
        {tabs.map((tab) => (
          <Tab
            key={tab.id}
            tab={tab}
            isActive={tab.id === activeId}
            onClose={() => onClose(tab.id)}
            onMenu={({ clientX, clientY }) => setMenu({ id: tab.id, x: clientX, y: clientY })}
          />
        ))}
      </Tabs.List>
      <Tabs.Content value={activeId} className="kr-debug-panel">
        {children}
      </Tabs.Content>
      {menu && (
        <ContextMenu
          open
          onOpenChange={(open) => !open && setMenu(undefined)}
          x={menu.x}
          y={menu.y}
          items={[
            { label: t('tabs.closeCurrent'), onSelect: () => onClose(menu.id) },
            {
              label: t('tabs.closeOthers'),
              separator: true,
              onSelect: () => closeAll(tabs.flatMap(({ id }) => (id === menu.id ? [] : id))),
            },
            { label: t('tabs.closeAll'), onSelect: () => closeAll(tabs.map(({ id }) => id)) },
          ]}
        />
      )}
    </Tabs.Root>
  )
}

interface TabProps {
  tab: WorkspaceTab
  isActive: boolean
  onClose: () => void
  onMenu: (event: MouseEvent) => void
}

function Tab({ tab, isActive, onClose, onMenu }: TabProps) {
  const { t } = useTranslation()
  const { label, description, method, protocol } = useTabFace(tab)
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isActive) element.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [isActive])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu's actions have keys and buttons, too
    <div
      ref={element}
      role="presentation"
      className="kr-debug-tab"
      data-preview={tab.preview || undefined}
      onContextMenu={(event) => {
        event.preventDefault()
        onMenu(event)
      }}
      onAuxClick={({ button }) => button === 1 && onClose()}
    >
      <Tabs.Trigger value={tab.id} title={`${label}. ${description}`}>
        <RequestMark method={method} protocol={protocol} />
        <span>{label}</span>
      </Tabs.Trigger>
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
