/*
 * Frames the panes of a request with its address bar, its menu, notices and a spoken state.
 * Sending is one function, shared by the shortcut and, through a context, by the panes; saving is
 * another, shared by the shortcut and the bar. Other contexts tell the panes about the last run, a
 * lacking value and the base address. Both shortcuts are bound to visibility, since a request may
 * stay mounted while hidden, and a hidden one must not take the keys.
 */
import { type ReactNode, useCallback, useEffect, useEffectEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { errorText } from '../../base/error-text'
import { documentRecords } from '../../documents/records/document-records'
import { millisecondsText } from '../../locales/written'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import type { DebugResponse } from '../../request/model/debug-response'
import { redactSecrets } from '../../request/model/redact-secrets'
import { runStateLabel, transportNoticeText } from '../../request/model/run-state-label'
import { holdsCredentials } from '../../request/model/without-credentials'
import { LacksValueContext, LastRunContext, SubmitRequest } from '../../request/submit-request'
import { RequestBase } from '../../request/use-server-variables'
import { consoleRequestErrorEntry } from '../../tools/console/console-entry'
import { useConsoleStore } from '../../tools/console/console-store'
import { appToaster, showErrorToast } from '../../ui-kit/app-toaster'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import { Notice } from '../../ui-kit/notice'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { RequestMenu } from './request-menu'
import './request-shell.css'
import { type BarSettings, SessionRequestBar } from './session-request-bar'
import type { ShellInfo } from './shell-info'
import { isUnsaved, useIsUnsaved } from './unsaved'

/**
 * The settings of the bar are passed through to it as they come; sendDisabled among them also
 * holds back the send key.
 */
interface RequestShellProps extends BarSettings {
  session: DebugSession
  shell: ShellInfo
  /** The panes of its protocol. */
  children: ReactNode
}

/** The frame around every open request: its name, its address, and the keys that send and save it. */
export function RequestShell({ session, shell, children, ...bar }: RequestShellProps) {
  const { t } = useTranslation()
  const { store } = session
  const isDirty = useIsUnsaved(shell.target)
  // Stays the same function as long as the session does. It becomes part of lastRun, where a new
  // function on each render would count as a change.
  const sendAsItIs = useCallback(() => void session.start(true), [session])
  // The selector builds a new object at each call, so it is compared field by field; by identity,
  // any change in the store would look like a new run. The way to send as it is exists only while
  // a run is held back.
  const lastRun = useDebugSessionStore(
    store,
    useShallow(({ startedAt, isHeldBack }) => ({
      sentAt: startedAt,
      sendAsItIs: isHeldBack ? sendAsItIs : undefined,
    })),
  )
  // A run that is held back counts as lacking a value, just like one that ended with
  // missing_value.
  const lacksValue = useDebugSessionStore(
    store,
    ({ errorCode, isHeldBack }) => errorCode === 'missing_value' || isHeldBack,
  )
  const warnings = useDebugSessionStore(store, (state) => state.warnings)
  const error = useDebugSessionStore(store, (state) => state.error)
  const isVisible = useKeepAliveVisible()
  // Whoever looks at the request reads it there.
  const reportHidden = useEffectEvent((message: string) => {
    if (!isVisible) showErrorToast(t('debug.stream.rowError'), redactSecrets(message), 'debug-request')
  })
  // Runs when the text of the error changes, so the same text twice with nothing in between is
  // reported once.
  useEffect(() => {
    if (error) reportHidden(error)
  }, [error])

  async function save() {
    try {
      // A falsy answer ends the save without a message.
      if (!session.saveDebug()) return
      // Read before the wait, so that the remark on credentials fits what was saved and not what
      // is typed meanwhile.
      const { url, values } = store.getState()
      // Success is announced only after the records are written; a rejection goes to the catch
      // below and is reported as a failed save.
      await documentRecords.written()
      appToaster.create({
        id: 'debug-save',
        type: 'success',
        title: t('debug.requestSaved'),
        closable: true,
        ...(holdsCredentials({ url, values }) && { description: t('auth.sessionCredentials') }),
        // It may belong into the file as well.
        action: {
          label: t('path' in shell.target ? 'debug.updateSpec' : 'addToSpec.specButton'),
          onClick: shell.onAddToSpec,
        },
      })
    } catch (reason) {
      reportSaveFailure(session, t('debug.saveFailed'), errorText(reason))
    }
  }

  const send = useCallback(() => {
    // Read at the moment of sending instead of from a render, so the callback needn't change with
    // the run. Connected, it sends a message; otherwise it starts a run, unless one is going on or
    // sending is disabled.
    const { running, connected } = store.getState()
    if (connected) {
      // A connected gRPC call takes another message only with duplexGrpc; without it the key does
      // nothing.
      if (session.protocol !== 'grpc' || session.duplexGrpc) void session.sendMessage()
    } else if (!running && !bar.sendDisabled) void session.start()
  }, [session, bar.sendDisabled])
  useShortcut(
    'request.send',
    () => {
      send()
      // Not even while it has nothing to do may the key begin a new line in what is about to be sent.
      return true
    },
    isVisible,
  )
  useShortcut(
    'file.save',
    () => {
      // With nothing to save here, the key is for the document.
      if (!isUnsaved(shell.target)) return false
      // Not awaited, as the shortcut needs its answer at once, and save catches its own failures.
      void save()
      return true
    },
    isVisible,
  )

  return (
    <RequestBase value={session.baseUrl}>
      <div className="kr-request-shell">
        <SessionRequestBar
          {...bar}
          session={session}
          isDirty={isDirty}
          onSave={() => void save()}
          actions={<RequestMenu session={session} shell={shell} />}
        />
        <SpokenState store={store} />
        {shell.isGone && <Notice variant="warning">{t('debug.operationGone')}</Notice>}
        {warnings.map((warning) => (
          <Notice key={warning}>{transportNoticeText(warning, t)}</Notice>
        ))}
        <SubmitRequest value={send}>
          <LastRunContext value={lastRun}>
            <LacksValueContext value={lacksValue}>{children}</LacksValueContext>
          </LastRunContext>
        </SubmitRequest>
      </div>
    </RequestBase>
  )
}

/** For those who don't see it. */
function SpokenState({ store }: Pick<DebugSession, 'store'>) {
  const { t } = useTranslation()
  const runState = useDebugSessionStore(store, (state) => state.state)
  // A status is read out only when the run is over, so one that arrives earlier leaves the label
  // of the state in place. The selector answers a string, so equal answers cause no new render.
  // Empty parts are dropped: 404 without a status text, after 12 ms, reads "404, 12 ms".
  const answered = useDebugSessionStore(store, ({ state, result }) =>
    /^(Complete|Failed)/.test(state) && result?.status !== undefined ? answerInWords(result) : undefined,
  )
  return (
    <p role="status" className="kr-visually-hidden">
      {answered ?? runStateLabel(runState, t)}
    </p>
  )
}

/** "404 Not Found, 12 ms" */
const answerInWords = ({ status, statusText, durationMs }: DebugResponse): string =>
  [[status, statusText].filter(Boolean).join(' '), durationMs !== undefined && millisecondsText(durationMs)]
    .filter(Boolean)
    .join(', ')

/**
 * Reports twice: in a toast for now, and in the console, where method and address are kept with
 * it. An empty message is replaced by the title, so neither is blank. The toast has the same id as
 * the one for a successful save.
 */
function reportSaveFailure({ store }: DebugSession, title: string, message: string) {
  const { requestMethod: method, url: path } = store.getState()
  showErrorToast(title, message || title, 'debug-save')
  useConsoleStore.getState().enqueue(consoleRequestErrorEntry(message || title, { method, path }))
}
