/*
 * Closes tabs whose requests have no unsaved changes at once and puts one question about the rest,
 * which are then saved, discarded or kept. The question is held as a list of ids and matched with
 * the open tabs at each render, so it goes away by itself once none of them is open. Saving and
 * discarding both reach a request through its session, opened here if need be, and only then hand
 * the tab's id to closeTab.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import { documentRecords } from '../../documents/records/document-records'
import { clearJournal } from '../../request/draft-journal'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { openDebugSession } from '../session/open-debug-session'
import { journalKeyOf } from '../session/session-target'
import type { WorkspaceTab } from '../tabs/open-tabs'
import { selectedTab } from '../tabs/selected-tab'
import { tabTarget } from '../tabs/tab-target'
import { useTabFace } from '../tabs/use-tab-face'
import './closing-tabs.css'
import { isTouched } from './unsaved'

/** Closes tabs, but for those with unsaved changes, about which it asks. */
export function useClosingTabs(
  documentId: string,
  tabs: readonly WorkspaceTab[],
  closeTab: (id: string) => void,
) {
  const { t } = useTranslation()
  const [asked, setAsked] = useState<readonly string[]>([])
  const [error, setError] = useState('')
  const waiting = tabs.filter(({ id }) => asked.includes(id))

  const targetOf = (tab: WorkspaceTab) => tabTarget(documentId, tab)
  /** A tab of an earlier run of the application may not have been looked at yet. */
  const sessionOf = (tab: WorkspaceTab) => {
    const target = targetOf(tab)
    // A quick request needs no document.
    return openDebugSession(target, getActiveSpec().whole ?? ('scratchId' in target ? {} : null))
  }

  function forgetEdits(tab: WorkspaceTab) {
    // An editor may still hold what was typed last, and would hand it over later.
    flushEdits()
    const session = sessionOf(tab)
    session?.tracker.discard()
    session?.flushDraft()
    // Nobody can open a request whose document can't be read.
    if (!session) clearJournal(journalKeyOf(targetOf(tab)))
  }

  function askAbout(ids: readonly string[], problem = '') {
    setAsked(ids)
    setError(problem)
  }

  // Of tabs A, B and C with only B touched, A and C close at once and the question names B alone;
  // cancelling it does not bring A and C back. The focus is moved here only when nothing is asked,
  // since otherwise the dialog takes it and hands it on when it closes.
  function close(closing: readonly WorkspaceTab[]) {
    const unsaved = closing.filter((tab) => isTouched(targetOf(tab)))
    const closeSaved = () => {
      for (const tab of closing) if (!unsaved.includes(tab)) closeTab(tab.id)
    }
    if (unsaved.length > 0) {
      closeSaved()
      askAbout(unsaved.map(({ id }) => id))
    } else changeAndFocus(closeSaved, selectedTab)
  }

  async function saveAndClose(closing: readonly WorkspaceTab[]) {
    for (const [index, tab] of closing.entries()) {
      try {
        // A request whose session can't be opened counts as not saved, so its tab is kept.
        if (!sessionOf(tab)?.saveDebug()) throw new Error(t('addToSpec.saveFailed'))
        // The tab closes only after this wait, so a write that fails still finds it open.
        await documentRecords.written()
      } catch (reason) {
        // With A, B and C and a failure at B, `index` is 1: A is closed already, and the question
        // goes on about B and C with the reason above its buttons. This also opens the question
        // when saving was chosen from a menu and nothing had been asked.
        const left = closing.slice(index).map(({ id }) => id)
        return askAbout(left, errorText(reason) || t('addToSpec.saveFailed'))
      }
      closeTab(tab.id)
    }
    askAbout([])
  }

  function discard() {
    for (const tab of waiting) {
      // The edits go before the tab does: a closed tab whose draft was kept would show them again
      // when its request is opened.
      forgetEdits(tab)
      closeTab(tab.id)
    }
    askAbout([])
  }

  const saveButton = useRef<HTMLButtonElement>(null)
  const question = (
    <Modal
      open={waiting.length > 0}
      size="sm"
      title={t('tabs.unsavedChanges')}
      closeOnInteractOutside={false}
      onClose={() => askAbout([])}
      initialFocusEl={() => saveButton.current}
      finalFocusEl={selectedTab}
      footer={
        <>
          <Button onClick={() => askAbout([])}>{t('common.cancel')}</Button>
          <Button variant="danger" onClick={discard}>
            {t('scanFlow.discard')}
          </Button>
          <Button ref={saveButton} variant="primary" onClick={() => saveAndClose(waiting)}>
            {t('tabs.saveAndClose')}
          </Button>
        </>
      }
    >
      <p>{t('tabs.confirmCloseDirty')}</p>
      <ul className="kr-closing-tabs">
        {waiting.map((tab) => (
          <ClosingTab key={tab.id} tab={tab} />
        ))}
      </ul>
      {error && <Notice variant="danger">{error}</Notice>}
    </Modal>
  )
  return { close, saveAndClose, question }
}

const ClosingTab = ({ tab }: { tab: WorkspaceTab }) => <li>{useTabFace(tab).label}</li>
