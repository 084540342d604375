/*
 * Shows the outcome of a request in tabs, under a status bar and lines that tell of anything
 * wrong. The props decide first what is in view: a stream brings its own two views and status, an
 * error hides the status and most views, and a waiting run marks the last response as old. From
 * these come one status, one map of views by tab and the notices. The chosen tab is React state,
 * but is also written to the reading place of the response, which the body views share for their
 * scrolling and folds.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatBytes } from '../../base/byte-size'
import { isSignInPage } from '../../base/web-page'
import { millisecondsText } from '../../locales/written'
import type { DebugResponse } from '../../request/model/debug-response'
import { jsonRpcErrorSummary } from '../../request/model/json-rpc-error'
import { responsePreviewFormat } from '../../request/model/preview/response-format'
import type { RequestErrorKind } from '../../request/model/request-error'
import { responseTabKeys } from '../../request/model/response-texts'
import { largestResponse } from '../../request/model/runner-settings'
import type { ScriptReport } from '../../request/model/script-report'
import type { SentRequest } from '../../request/model/sent-request'
import { NoResponse } from '../../request/no-response'
import { KvTable } from '../../request/response/kv-table'
import type { ConsoleEntry } from '../../tools/console/console-entry'
import { ConsoleLogView } from '../../tools/console/console-log-view'
import { Button } from '../../ui-kit/button'
import { classNames } from '../../ui-kit/class-names'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { ScrollStrip } from '../../ui-kit/scroll-strip'
import { StripTab } from '../../ui-kit/strip-tab'
import type { Waiting } from '../session/use-waiting'
import { AssertionResults, scriptErrors } from './assertion-results'
import { BodyText } from './body-text'
import './http-response.css'
import { DataPreview } from './data-preview/data-preview'
import { downloadAnswer } from './download-answer'
import { MediaView } from './media-view'
import { readingPlaceOf } from './reading-place'
import { ResponseError } from './response-error'
import type { ResponseProtocol } from './response-protocol'
import { type ResponseStatus, ResponseStatusBar } from './response-status-bar'
import { KeptCookies, SentHeaders } from './sent-headers'

export interface HttpResponseProps {
  protocol?: ResponseProtocol
  response?: DebugResponse | null
  sent?: SentRequest | null
  report?: ScriptReport | null
  consoleEntries?: readonly ConsoleEntry[]
  /** Takes the place of the response; events that had arrived before stay. */
  error?: string
  errorCode?: RequestErrorKind | null
  /** Of an answer that was too large: gets all of it. */
  onGetRest?: () => void
  /** Its user has called the request back before anything came. */
  isStopped?: boolean
  /** The next answer is on its way; until it begins, the last one stays in view. */
  waiting?: Waiting | undefined
  /** Shown with the error. */
  requestMethod?: string
  requestUrl?: string
  /** There are events instead of one answer: only these two views, with this status. */
  stream?: { preview: ReactNode; raw: ReactNode; status: ResponseStatus }
  className?: string
}

/**
 * The keys of the tab titles are the tabs themselves, so a new key there demands an entry in the
 * map of views too.
 */
type ResponseTab = keyof typeof responseTabKeys

/**
 * The order of the keys is the order in the strip.
 */
const allTabs = Object.keys(responseTabKeys) as ResponseTab[]
/**
 * Relies on Preview and Raw being the first two keys. Raw must be among them, as it is what a
 * stream falls back to.
 */
const streamTabs = allTabs.slice(0, 2)
/**
 * One text for each way in which an answer can be cut short, looked up by response.cut.
 */
const cutTexts = {
  size: 'responseError.cutSize',
  time: 'responseError.cutTime',
  stop: 'responseError.cutStop',
  lost: 'responseError.cutLost',
} as const
/**
 * One array for all renders, so the console view is not handed a new empty list each time.
 */
const noEntries: readonly ConsoleEntry[] = []

/** What came back, in tabs: as a tree, as text, with its headers and what scripts made of it. */
export function HttpResponse(props: HttpResponseProps) {
  const {
    protocol = 'HTTP',
    response,
    sent,
    report,
    consoleEntries = noEntries,
    error,
    stream,
    waiting,
    className,
  } = props
  const { t } = useTranslation()
  // Runs at mounting only: a response that is there by then brings back its tab, and otherwise Raw
  // opens. A response that comes later does not move the reader to another tab.
  const [chosen, setChosen] = useState(
    () => ((response && readingPlaceOf(response).tab) ?? 'Raw') as ResponseTab,
  )
  // Runs for a new response as well as for a new tab, so an answer that arrives while Console is
  // open is remembered with Console.
  useEffect(() => {
    if (response) readingPlaceOf(response).tab = chosen
  }, [response, chosen])
  const tabs = stream ? streamTabs : allTabs
  // The choice itself stays untouched. Whoever had Headers open sees Raw while there is a stream,
  // and Headers again when it is gone.
  const active = tabs.includes(chosen) ? chosen : 'Raw'

  // An error takes the place of the response; what was sent, arrived or printed by then may explain it.
  const explains = stream ? streamTabs : ['Assertions', 'Console', ...(sent ? ['Headers'] : [])]
  // With an error and no stream, an open Raw or Preview tab shows no panel at all, only the error.
  // Headers stays if the sent request is known.
  const hasView = !error || explains.includes(active)

  const isRpc = protocol === 'MCP' || protocol === 'A2A'
  // Only these two protocols carry JSON-RPC, where a failure can arrive with a fine HTTP status.
  // It is kept between renders, so the body is not parsed again at every one.
  const rpcFailure = useMemo(
    () => (isRpc && response ? jsonRpcErrorSummary(response.body) : undefined),
    [isRpc, response],
  )
  const brokenScripts = report ? scriptErrors(report) : []
  // Without a report nothing has failed: undefined is not false, and the list is empty. A broken
  // script counts even if the report says that it passed.
  const scriptsFailed = report?.passed === false || brokenScripts.length > 0
  // May find nothing although scripts failed; then the message of the first broken script is
  // shown.
  const failedAssertion = report?.assertions.find(({ passed, skipped }) => !passed && !skipped)
  // Broken scripts count with the assertions, as they are listed there: two assertions and one
  // broken script make 3. Preview and Raw have no number.
  const counts: Partial<Record<ResponseTab, number>> = {
    Headers: Object.keys(response?.headers ?? {}).length,
    Assertions: (report?.assertions.length ?? 0) + brokenScripts.length,
    Console: consoleEntries.length,
  }
  // In bytes, not characters: "é" has a length of 1 but counts as 2. Encoding a long body costs
  // time, so it is done once per response. The result also decides whether a cut answer is said to
  // have reached the largest size there is.
  const size = useMemo(
    () => (response ? (response.size ?? new TextEncoder().encode(response.body).length) : 0),
    [response],
  )
  // Compares with false strictly, since without waiting the value is undefined and the response is
  // current.
  const isOld = !stream && waiting?.hasBegun === false && Boolean(response)
  // A response or a new run outweighs the stop, so the word disappears as soon as either is there.
  const isStopped = props.isStopped === true && !response && !waiting
  // The order matters: a stream's own status wins, then the wait for the next answer, then the
  // stop, and only then the response. With none of them it is empty and the bar is left out. A 200
  // can still be Failed here, through JSON-RPC or a script.
  const status = stream
    ? stream.status
    : isOld
      ? { state: 'Connecting', statusText: t('debug.ws.waitingResponse'), since: waiting?.since }
      : isStopped
        ? { state: 'Stopped', statusText: t('debug.stateStopped') }
        : response && {
            state: rpcFailure || scriptsFailed ? 'Failed' : undefined,
            since: waiting?.since,
            statusText: [response.status ?? t('debug.stateComplete'), response.statusText]
              .filter(Boolean)
              .join(' '),
            timeText: response.durationMs === undefined ? undefined : millisecondsText(response.durationMs),
            sizeText: formatBytes(size),
          }

  // An answer that is still arriving is not called empty, and a file without text is not either.
  // If there is no response at all, this is falsy and the other text is chosen below.
  const isEmpty = response && !waiting && !response.body && !response.media
  const nothing = isEmpty ? (
    <NoResponse description={t('scenario.emptyBody')} />
  ) : (
    <NoResponse awaitedSince={waiting?.since} isStopped={isStopped} />
  )
  // Functions, so a view is built only for a tab that is in the strip, and none is built while an
  // error hides them.
  const views: Record<ResponseTab, () => ReactNode> = {
    Preview: () => stream?.preview ?? (response && !isEmpty ? <BodyPreview response={response} /> : nothing),
    Raw: () => stream?.raw ?? (response && !isEmpty ? <RawBody response={response} /> : nothing),
    // Either half is enough: after an error there may be only what was sent, and a response may
    // come without it.
    Headers: () =>
      response || sent ? (
        <div className="kr-response-headers">
          {response && <KvTable entries={response.headers} />}
          {response?.cookies && <KeptCookies cookies={response.cookies} />}
          {sent && <SentHeaders request={sent} />}
        </div>
      ) : (
        nothing
      ),
    // Gets the report even when it is missing, and has to deal with that itself.
    Assertions: () => <AssertionResults report={report} />,
    Console: () => (
      <ConsoleLogView
        entries={consoleEntries}
        emptyTitle={t('console.perRequestEmptyTitle')}
        emptyDescription={t('console.perRequestEmptyDescription')}
      />
    ),
  }
  // Every notice below gives way to an error, so an old failure is never told next to a new one.
  // Each panel stays in the tree and only the active one is visible. Saving is offered only for a
  // single answer that has content.
  return (
    <section
      className={classNames('kr-response', className)}
      aria-label={t('debug.responseAria')}
      aria-busy={waiting !== undefined}
      data-old={isOld || undefined}
    >
      <header>
        <ScrollStrip role="tablist" label={t('debug.responseViewsAria')} activeKey={active}>
          {tabs.map((tab) => (
            <StripTab key={tab} isActive={tab === active} count={counts[tab]} onSelect={() => setChosen(tab)}>
              {t(responseTabKeys[tab])}
            </StripTab>
          ))}
        </ScrollStrip>
        {status && !error && (
          <ResponseStatusBar
            {...status}
            sent={sent}
            onDownload={
              response && !stream && !isEmpty ? () => downloadAnswer(response, sent?.url ?? '') : undefined
            }
          />
        )}
      </header>
      {error && (
        <ResponseError
          message={error}
          code={props.errorCode}
          method={props.requestMethod}
          url={props.requestUrl}
          protocol={protocol}
        />
      )}
      {response?.cut && !error && (
        <p role="status" className="kr-response-cut">
          {response.cut === 'size' && size >= largestResponse
            ? t('responseError.cutLargest', { size: '32 MiB' })
            : t(cutTexts[response.cut])}
          {response.cut === 'size' && props.onGetRest && (
            <Button size="xs" onClick={props.onGetRest}>
              {t('responseError.getRest')}
            </Button>
          )}
        </p>
      )}
      {response && !error && isSignInPage(response.body) && (
        <p role="status" className="kr-response-cut">
          {t('responseError.signInPage')}
        </p>
      )}
      {rpcFailure && !error && (
        <FailureLine title={`JSON-RPC · ${t('debug.stateFailed')}`}>{rpcFailure}</FailureLine>
      )}
      {scriptsFailed && !error && (
        <FailureLine title={`${t('debug.tabScripts')} · ${t('assertionResults.failed')}`}>
          {failedAssertion?.name ?? brokenScripts[0]?.error?.message}
          <Button size="xs" variant="ghost" onClick={() => setChosen('Assertions')}>
            {t('assertionResults.scriptAssertions')}
          </Button>
        </FailureLine>
      )}
      {hasView &&
        tabs.map((tab) => (
          // What was scrolled or searched stays so behind another tab.
          <KeepAlive key={tab} visible={tab === active}>
            <div role="tabpanel" className="kr-response-view" aria-label={t(responseTabKeys[tab])}>
              {views[tab]()}
            </div>
          </KeepAlive>
        ))}
    </section>
  )
}

/**
 * The alert role lets a screen reader speak up when the line appears, without moving the focus.
 */
const FailureLine = ({ title, children }: { title: string; children: ReactNode }) => (
  <p role="alert" className="kr-response-failure">
    <strong>{title}</strong> {children}
  </p>
)

/**
 * Media goes first here, even if there is text too; the raw view prefers the text. So an SVG
 * picture can be seen in one tab and read in the other.
 */
function BodyPreview({ response }: { response: DebugResponse }) {
  if (response.media) return <MediaView source={response.media} />
  return (
    <DataPreview
      content={response.body}
      format={responsePreviewFormat(response)}
      place={readingPlaceOf(response)}
      height="100%"
    />
  )
}

/** Of a picture that is written as text, the text. */
const RawBody = ({ response }: { response: DebugResponse }) =>
  response.media && !response.body ? (
    <MediaView source={response.media} />
  ) : (
    <BodyText
      text={response.body}
      isJson={responsePreviewFormat(response) === 'json'}
      place={readingPlaceOf(response)}
    />
  )
