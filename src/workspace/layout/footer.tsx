/*
 * Draws the bar below the workspace: status, place of the active document, its problems, and
 * buttons for the bottom panel and the split direction. The parts subscribe to their stores
 * separately, so a change of problems doesn't need the document's place to render again. Saving
 * runs through the document store, whose `saving` list drives both the button and the spoken
 * message. That message and the return of the focus rely on effect cleanups, so the timing of
 * mounts and unmounts matters there.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { showInText, useDocumentProblems } from '../../documents/active-document/document-problems'
import type { DocumentStore } from '../../documents/document-state'
import { useDocumentLocation } from '../../documents/use-document-location'
import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { said } from '../../locales/said'
import { isDesktop } from '../../platform/is-desktop'
import { useLayoutSettingsStore } from '../../platform/layout-settings'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { useShortcutTitle } from '../../platform/shortcuts/use-shortcut-keys'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { CircleAlert, Columns2, HardDrive, Rows2, ScrollText, SquareTerminal } from '../../ui-kit/icons'
import { useWorkspaceStatus } from './use-workspace-status'
import './footer.css'

/**
 * `as const` keeps the tabs and label keys as literal types, which `openTab` and `t` can check.
 * The order here is the order of the buttons.
 */
const panels = [
  { tab: 'console', Icon: ScrollText, labelKey: 'panels.openConsolePanel' },
  { tab: 'application', Icon: HardDrive, labelKey: 'panels.openApplicationPanel' },
  { tab: 'terminal', Icon: SquareTerminal, labelKey: 'panels.openTerminalPanel' },
] as const

/** How the workspace is, where the document lies, and what the work area shows beside it. */
export function Footer() {
  const { t } = useTranslation()
  const status = useWorkspaceStatus()
  const { isCollapsed, activeTab, openTab, setCollapsed, toggleCollapsed } = useBottomPanelStore()
  const { layoutSettings, setSetting } = useLayoutSettingsStore()
  // The setting names the direction in which the parts are laid out: "horizontal" puts them beside
  // each other. The button below shows the layout it leads to, not the present one.
  const isSideBySide = layoutSettings.splitterOrientation === 'horizontal'

  useShortcut('view.togglePanel', () => {
    toggleCollapsed()
    return true
  })

  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the page's footer is a landmark, which may have a name
    <footer className="kr-footer" aria-label={t('shell.footer.statusAria')}>
      <span className="kr-footer-status" data-tone={status.tone} title={status.detail}>
        {status.text}
      </span>
      <DocumentPlace />
      <Problems />
      <span className="kr-footer-views">
        {panels.map(({ tab, Icon, labelKey }) => {
          // Both conditions count, since a collapsed panel can still have an active tab. Pressing
          // the button of the open tab collapses the panel; any other button opens its own tab.
          const isOpen = !isCollapsed && activeTab === tab
          return (
            <IconButton
              key={tab}
              icon={<Icon />}
              label={t(isOpen ? 'panels.collapsePanel' : labelKey)}
              active={isOpen}
              onClick={() => (isOpen ? setCollapsed(true) : openTab(tab))}
            />
          )
        })}
        <IconButton
          icon={isSideBySide ? <Rows2 /> : <Columns2 />}
          label={t(isSideBySide ? 'shell.footer.stackTitle' : 'shell.footer.sideBySideTitle')}
          onClick={() => setSetting('splitterOrientation', isSideBySide ? 'vertical' : 'horizontal')}
        />
      </span>
    </footer>
  )
}

/** How many problems the document has; each press leads to the next. */
function Problems() {
  const { t } = useTranslation()
  const { problems, asked } = useDocumentProblems((state) => state)
  const [first] = problems
  if (!first) return null
  // Finds the problem that was last asked for by the text of its keys, so it is still found when
  // the list was rebuilt with new arrays. No match gives -1, and `at + 1` is then the first
  // problem. With three problems and the last one asked for, index 3 is empty and the press wraps
  // round to the first.
  const at = problems.findIndex(({ keys }) => Array.isArray(asked) && keys.join('\n') === asked.join('\n'))
  // The tooltip has room for five messages. Seven problems give five lines and a "…", while five
  // give no "…"; the count on the button is always the full one.
  const messages = problems.slice(0, 5).map(({ message }) => said(message))
  return (
    <Button
      variant="ghost"
      size="xs"
      className="kr-footer-problems"
      leadingIcon={<CircleAlert />}
      title={[...messages, ...(problems.length > messages.length ? ['…'] : [])].join('\n')}
      onClick={() => showInText((problems[at + 1] ?? first).keys)}
    >
      {t('shell.footer.problems', { count: problems.length })}
    </Button>
  )
}

/**
 * Returns a new object on each call, so it has to be used with `useShallow`, which compares the
 * three fields. Typing that changes only the text then leaves the footer as it is. Without an
 * active document all three are undefined.
 */
function activePlace(state: DocumentStore) {
  const { id, path, dirty } = activeDocument(state) ?? {}
  return { id, path, dirty }
}

/** The file of the active document, and the button that writes it. */
function DocumentPlace() {
  // The status and the save button are keyed by document, so neither carries its state over to
  // another one. As siblings they need different keys, hence the prefix on the second. A document
  // without a path keeps its save button even when it isn't dirty.
  const { t } = useTranslation()
  const { id, path, dirty } = useDocumentStore(useShallow(activePlace))
  const { isLocationSupported, canReveal, revealDocument } = useDocumentLocation()
  if (!id) return <span className="kr-footer-place">{t('shell.footer.noDocument')}</span>

  const reveal = t('storage.revealDocument')
  const unsaved = t(isDesktop() ? 'shell.footer.unsavedPath' : 'shell.footer.localDraftPath')
  return (
    <>
      <SavedStatus key={id} id={id} />
      {path && canReveal && isLocationSupported(id) ? (
        <button
          type="button"
          className="kr-footer-place"
          dir="ltr"
          title={`${reveal}\n${path}`}
          aria-label={`${reveal}: ${path}`}
          onClick={() => void revealDocument(id)}
        >
          {path}
        </button>
      ) : (
        <span className="kr-footer-place" dir="ltr">
          {path ?? unsaved}
        </span>
      )}
      {(dirty || !path) && <SaveButton key={`save ${id}`} id={id} />}
    </>
  )
}

/** On the screen the mark of unsaved edits goes; who doesn't see it hears that. */
function SavedStatus({ id }: { id: string }) {
  const { t } = useTranslation()
  const isSaving = useDocumentStore(({ saving }) => saving.includes(id))
  const [name, setName] = useState<string>()
  // The cleanup does the announcing: it runs when `isSaving` falls back to false. It reads the
  // store afresh, because the document may have changed during the save. If the save failed or
  // more was typed meanwhile, `dirty` is still true and nothing is said. Clearing the name at the
  // start lets a second save of the same document be announced again.
  useEffect(() => {
    if (!isSaving) return
    setName(undefined)
    return () => {
      const document = useDocumentStore.getState().documents.find((each) => each.id === id)
      if (document?.dirty === false) setName(document.name)
    }
  }, [id, isSaving])
  return (
    <span role="status" className="kr-visually-hidden">
      {name !== undefined && t('fileChooser.saved', { name })}
    </span>
  )
}

/** It goes once all is saved, and leaves the focus to what stands beside it. */
function SaveButton({ id }: { id: string }) {
  const { t } = useTranslation()
  const title = useShortcutTitle('file.save', t('common.save'))
  const isSaving = useDocumentStore(({ saving }) => saving.includes(id))
  // The element around the button, kept from the last press. At unmount the button is already out
  // of the page and couldn't lead to its neighbours any more.
  const home = useRef<HTMLElement>(null)
  useEffect(
    () => () => {
      // When a focused button is removed, the focus falls to the body. Only then is it moved, to
      // the first button still in the parent; a user who has gone elsewhere keeps their place.
      // Without a press before, `home` is null and nothing happens.
      if (document.activeElement === document.body) home.current?.querySelector('button')?.focus()
    },
    [],
  )
  return (
    <Button
      variant="ghost"
      size="xs"
      loading={isSaving}
      title={title}
      onClick={({ currentTarget }) => {
        home.current = currentTarget.parentElement
        void useDocumentStore.getState().save(id)
      }}
    >
      {t(isSaving ? 'common.saving' : 'common.save')}
    </Button>
  )
}
