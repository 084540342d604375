/*
 * Draws the bottom panel: a strip of tabs, a button that collapses the panel, and a pane for each
 * tab. The active tab lives in the panel store; selecting a tab changes it there, and that decides
 * which pane is visible. Where there is no terminal to run, its tab is locked and its pane shows a
 * notice.
 */
import { useTranslation } from 'react-i18next'
import { DesktopRequiredNotice } from '../platform/desktop-required-notice'
import { isDesktop } from '../platform/is-desktop'
import { useBottomPanelStore } from '../platform/panels/bottom-panel-store'
import { useShortcutKeys, useShortcutTitle } from '../platform/shortcuts/use-shortcut-keys'
import { IconButton } from '../ui-kit/icon-button'
import { ChevronDown, Lock } from '../ui-kit/icons'
import { KeepAlive } from '../ui-kit/keep-alive'
import { ScrollStrip } from '../ui-kit/scroll-strip'
import { StripTab } from '../ui-kit/strip-tab'
import { ConsolePane } from './console/console-pane'
import { StorageView } from './storage/storage-view'
import { Terminal } from './terminal/terminal'
import './main-terminal.css'

/**
 * A function, so that the answer is found at render time and not when the module loads.
 */
const canUseTerminal = () => isDesktop() && window.terminalApi !== undefined

/**
 * The keys are the tab ids of the store, the order of the tabs and the last part of their text
 * keys, so a new pane needs a text under `panels` as well.
 */
const panes = {
  console: ConsolePane,
  application: StorageView,
  // The notice is still needed with a locked tab, since the store may already name the terminal as
  // active.
  terminal: () => (canUseTerminal() ? <Terminal /> : <DesktopRequiredNotice feature="terminal" />),
}
const tabs = Object.keys(panes) as (keyof typeof panes)[]

/** The panel under the main area. What was shown once lives on behind the other tabs. */
export default function MainTerminal() {
  const { t } = useTranslation()
  const { activeTab, setActiveTab, toggleCollapsed } = useBottomPanelStore()
  const keys = useShortcutKeys('view.togglePanel')
  const collapseTitle = useShortcutTitle('view.togglePanel', t('panels.collapsePanel'))
  return (
    <section className="kr-bottom-panel">
      <header>
        <ScrollStrip role="tablist" label={t('panels.aria')} activeKey={activeTab}>
          {tabs.map((tab) => {
            // Only the terminal can be locked; the console and the storage view work without the
            // desktop.
            const isLocked = tab === 'terminal' && !canUseTerminal()
            return (
              <StripTab
                key={tab}
                isActive={tab === activeTab}
                disabled={isLocked}
                title={isLocked ? t('panels.terminalClientOnly') : undefined}
                onSelect={() => setActiveTab(tab)}
              >
                {t(`panels.${tab}`)}
                {isLocked && <Lock />}
              </StripTab>
            )
          })}
        </ScrollStrip>
        {/* The Tab key belongs to the shell there. */}
        {activeTab === 'terminal' && keys && <small>{t('panels.terminalLeave', { keys })}</small>}
        <IconButton
          icon={<ChevronDown />}
          label={t('panels.collapsePanel')}
          title={collapseTitle}
          onClick={toggleCollapsed}
        />
      </header>
      {tabs.map((tab) => {
        // JSX takes a lowercase name for an HTML element, so the component needs a capitalized
        // variable.
        const Pane = panes[tab]
        return (
          <KeepAlive key={tab} visible={tab === activeTab}>
            <div role="tabpanel" aria-label={t(`panels.${tab}`)}>
              <Pane />
            </div>
          </KeepAlive>
        )
      })}
    </section>
  )
}
