/*
 * Starts a mock server from a chosen document and a kept form, lists the running ones and shows
 * what the selected one was asked. Starting and stopping both go through run, which lets one
 * action through at a time and turns what is thrown into the error shown at the form. After
 * either, the list is read again from the host, so what counts as running comes from there and not
 * from a local record. A start asked for through the router's state goes the same way, once a
 * document is chosen.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation, useNavigate } from 'react-router'
import { errorText } from '../../base/error-text'
import { granted } from '../../bridge/answers'
import type { RunningMock } from '../../bridge/services/mock'
import { useKeptForm } from '../../documents/records/use-kept-form'
import { serverPath } from '../../openapi/reading/servers'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { useLineDown } from '../../platform/line-state'
import { LineDown } from '../../ui-kit/line-down'
import { Notice } from '../../ui-kit/notice'
import { DocumentSelect, useDocumentChoice } from '../document-choice'
import { NoDocument } from '../no-document'
import { ToolPage } from '../tool-page'
import { RequestLog } from './request-log'
import { RunningMocks } from './running-mocks'
import { StartMock } from './start-mock'
import { startMockServer } from './start-mock-server'
import { type MockForm, startOptions } from './start-options'
import { useHostState } from './use-host-state'
import './mock.css'

const noMocks: RunningMock[] = []
/**
 * Settled once, when the module loads: without mockApi there is no function to ask with.
 */
const listMocks = window.mockApi && (async () => (await window.mockApi!.list()).mocks)

/**
 * A missing basePath stands for the document's own path, whereas an emptied field is '' and ??
 * keeps it.
 */
const untouched: Omit<MockForm, 'basePath'> & Partial<MockForm> = { port: '', latencyMs: '', overrides: {} }

/** Local servers that answer for an API, and what they were asked. */
export default function MockToolBody() {
  const { t } = useTranslation()
  const choice = useDocumentChoice(({ closed }) => !closed)
  const kept = useKeptForm(choice.chosen?.id ?? '', 'mock', untouched)
  // Until another is typed, it is the document's own.
  const basePath = kept.value.basePath ?? (choice.read ? serverPath(choice.read.document) : '')
  const form: MockForm = { ...kept.value, basePath }
  const [mocks, reload] = useHostState(listMocks, noMocks)
  const isLineDown = useLineDown()
  const [selectedId, select] = useState('')
  // Once the selected mock has ended, or before one was selected, the first in the list takes its
  // place.
  const selected = mocks.find(({ id }) => id === selectedId) ?? mocks[0]
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  /** One that a conversation has asked for, which its user may not have seen start. */
  const [started, setStarted] = useState<RunningMock>()

  async function run(action: () => Promise<void>, problem: string) {
    // A start and a stop share this gate, so a second click during either does nothing.
    if (busy || !window.mockApi) return
    setBusy(true)
    setError('')
    try {
      await action()
    } catch (failure) {
      setError(errorText(failure) || problem)
    }
    setBusy(false)
  }

  const start = (isFromChat = false) =>
    run(async () => {
      const document = choice.chosen
      if (!document) return
      // startOptions throws on a value it refuses, before the host is asked; run then shows the
      // message and the form keeps what was typed.
      const mock = await startMockServer(document.id, startOptions(form, t))
      select(mock.id)
      // A start by hand takes away the notice of an earlier one from a conversation.
      setStarted(isFromChat ? mock : undefined)
      await reload()
    }, t('mockServer.errStart'))

  const stop = (id: string) =>
    run(async () => {
      granted(await window.mockApi!.stop(id), t('mockServer.errStop'))
      await reload()
    }, t('mockServer.errStop'))

  const { state, pathname } = useLocation()
  const navigate = useNavigate()
  const hasStartedByItself = useRef(false)
  const isAsked = state?.autoStart === true && choice.chosen !== undefined
  useEffect(() => {
    // isAsked turns true only when a document is chosen, which may be after the first render. The
    // ref stops a second start while this page lives, the emptied history state one after it is
    // opened again.
    if (!isAsked || !window.mockApi || hasStartedByItself.current) return
    hasStartedByItself.current = true
    // Going back must not start another one.
    void navigate(pathname, { replace: true, state: null })
    void start(true)
  }, [isAsked])

  return (
    <ToolPage
      document={
        <DocumentSelect
          label={t('mockServer.document')}
          choice={choice}
          placeholder={t('mockServer.noOpenDocument')}
        />
      }
      eyebrow={t('mockServer.eyebrow')}
      title={t('mockServer.title')}
      subtitle={t('mockServer.subtitle')}
    >
      {!window.mockApi && <DesktopRequiredNotice feature="mock" />}
      {started && mocks.some(({ id }) => id === started.id) && (
        <Notice variant="success">
          {t('mockServer.startedFromChat', { url: started.url + started.basePath })}
        </Notice>
      )}
      {choice.chosen ? (
        <StartMock
          choice={choice}
          form={form}
          onChange={(change) => kept.change({ ...kept.value, ...change })}
          busy={busy}
          error={error}
          onStart={() => void start()}
        />
      ) : (
        <NoDocument />
      )}
      {isLineDown && mocks.length === 0 ? (
        <LineDown />
      ) : (
        (choice.chosen || mocks.length > 0) && (
          <RunningMocks mocks={mocks} selected={selected} onSelect={select} busy={busy} onStop={stop} />
        )
      )}
      {selected && <RequestLog key={selected.id} mock={selected} />}
    </ToolPage>
  )
}
