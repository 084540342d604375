/*
 * Draws one row of a report, and below it, while it is open, the details in four tabs: request,
 * response, checks and extracted values. The row holds no state of its own: it hands its step to
 * onToggle, and its owner decides what is open. All tabs read from the same step, and each has its
 * own words for what is absent. Names and errors pass through said before they are shown, and
 * bodies go to ValueViewer.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import { millisecondsText } from '../../locales/written'
import { OperationRef } from '../../request/operation-ref'
import { Check, ChevronRight, CircleHelp, X } from '../../ui-kit/icons'
import { Tabs } from '../../ui-kit/tabs'
import { effectiveStatus } from '../model/cards/report-card'
import { iterationLabel } from '../model/run/console-lines'
import type { CheckedAssertion, ReportHeaders, ReportStep as Step } from '../model/run/scenario-report'
import { StepMark } from '../step-mark'
import { ValueViewer } from './value-viewer'

/**
 * The callback receives the step, so that one stable function can serve all rows. A new closure
 * for each row would make the memo below useless.
 */
interface ReportStepProps {
  step: Step
  isOpen: boolean
  onToggle: (step: Step) => void
}

/** One execution: how it went, and all that was sent and received. */
export const ReportStep = memo(function ReportStep({ step, isOpen, onToggle }: ReportStepProps) {
  const { t } = useTranslation()
  const { ref, name, durationMs = 0, response, assertions = [] } = step
  // Goes by the passed flag alone: a check that is passed but carries an unchecked remark counts
  // too. With two such flags among three checks, the row says 2 of 3 and is marked as failed.
  const passed = assertions.filter((assertion) => assertion.passed).length
  // React writes a data attribute that is false as the text "false", so the row turns false into
  // undefined to leave data-failed out. The details are mounted only while the row is open, and
  // whatever state they hold starts anew at the next opening.
  return (
    <div className="kr-report-step">
      <button type="button" aria-expanded={isOpen} onClick={() => onToggle(step)}>
        <ChevronRight aria-hidden="true" className="kr-directional" />
        <StepMark status={effectiveStatus(step)} />
        <OperationRef value={ref} />
        <span>{[iterationLabel(step).trim(), name !== ref && name].filter(Boolean).join('  ')}</span>
        <small>
          {durationMs > 0 && <span>{millisecondsText(durationMs)}</span>}
          {response?.status !== undefined && (
            <span data-failed={response.status >= 400 || undefined}>HTTP {response.status}</span>
          )}
          {assertions.length > 0 && (
            <span data-failed={passed < assertions.length || undefined}>
              {t('scenario.checksCount', { passed, count: assertions.length })}
            </span>
          )}
        </small>
      </button>
      {isOpen && <Detail step={step} />}
    </div>
  )
})

function Detail({ step }: { step: Step }) {
  const { t } = useTranslation()
  const { notRun, response, error, assertions = [], extracted } = step
  const count = assertions.length
  // Opens where there is something to read: the checks tab shows the error of a step that was not
  // run or got no response. A step with both a response and an error begins with the response.
  return (
    <Tabs
      defaultValue={notRun || (!response && error) ? 'checks' : 'response'}
      pages={[
        { value: 'request', label: t('scenario.tabRequest'), content: <Request step={step} /> },
        { value: 'response', label: t('scenario.tabResponse'), content: <Response step={step} /> },
        {
          value: 'checks',
          label: count > 0 ? t('scenario.tabChecksCount', { count }) : t('scenario.tabChecks'),
          content: <Checks step={step} />,
        },
        {
          value: 'extracted',
          label: extracted
            ? t('scenario.tabExtractedCount', { count: Object.keys(extracted).length })
            : t('scenario.tabExtracted'),
          content: <Extracted step={step} />,
        },
      ]}
    />
  )
}

function Request({ step: { request, scriptRequests = [] } }: { step: Step }) {
  const { t } = useTranslation()
  // This return comes before the rest, so the requests of scripts are listed only beside a
  // request.
  if (!request) return <p className="kr-scenario-none">{t('scenario.noRequestSnapshot')}</p>
  // The body is not taken out here, because its presence is asked with "in" below: a body that is
  // null still gets its heading, while a request without the property gets none.
  const { method, target, url, headers } = request
  return (
    <>
      {(method || target) && <OperationRef value={[method, target].filter(Boolean).join(' ')} />}
      {url && <code>{url}</code>}
      <Headers title={t('scenario.headers')} headers={headers} />
      {'body' in request && (
        <>
          <h4>{t('scenario.body')}</h4>
          <ValueViewer value={request.body} />
        </>
      )}
      {scriptRequests.length > 0 && (
        <>
          <h4>{t('debug.tabScripts')}</h4>
          <NamedValues
            values={scriptRequests.map(({ method, url, status, error }) => [
              `${method} ${url}`,
              String(status ?? error ?? ''),
            ])}
          />
        </>
      )}
    </>
  )
}

function Response({ step: { response, error } }: { step: Step }) {
  const { t } = useTranslation()
  // The status decides, not the response object: a response without one is treated as none, and
  // the error, if there is one, takes the place of the notice. Past this point the status is known
  // to be there and can be compared with 400.
  if (response?.status === undefined) {
    return error ? (
      <p data-failed>{said(error)}</p>
    ) : (
      <p className="kr-scenario-none">{t('scenario.noResponse')}</p>
    )
  }
  // The parsed body goes before the text. Only null and undefined fall back to the text, so a body
  // of 0 or false is shown as it is.
  const { status, statusText, contentType, headers, body, text, events = [] } = response
  return (
    <>
      <p>
        <strong dir="ltr" data-failed={status >= 400} data-passed={status < 400 || undefined}>
          {status} {statusText}
        </strong>{' '}
        <small>{contentType}</small>
      </p>
      <Headers title={t('scenario.responseHeaders')} headers={headers} />
      <h4>{t('scenario.responseBody')}</h4>
      <ValueViewer value={body ?? text} />
      {events.length > 0 && (
        <>
          <h4>{t('scenario.streamEvents', { count: events.length })}</h4>
          <ValueViewer value={events} />
        </>
      )}
    </>
  )
}

function Headers({ title, headers = {} }: { title: string; headers?: ReportHeaders }) {
  const { t } = useTranslation()
  // Drops null and undefined, but keeps an empty text, 0 and false, which are values of a header
  // too. The notice depends on what is left, not on what came in.
  const present = Object.entries(headers).filter(([, value]) => value !== undefined && value !== null)
  return (
    <>
      <h4>{title}</h4>
      {present.length === 0 && <p className="kr-scenario-none">{t('scenario.noHeaders')}</p>}
      <NamedValues values={present.map(([name, value]) => [name, String(value)])} />
    </>
  )
}

/**
 * The value is isolated by bdi, so that its writing direction doesn't disturb the text around it,
 * nor the other way round.
 */
const NamedValues = ({ values }: { values: [name: string, value: string][] }) => (
  <dl>
    {values.map(([name, value]) => (
      <div key={name}>
        <dt>{name}</dt>
        <dd>
          <bdi>{value}</bdi>
        </dd>
      </div>
    ))}
  </dl>
)

function Checks({ step: { error, assertions = [] } }: { step: Step }) {
  const { t } = useTranslation()
  // The error of the step stands above its checks, and both can appear together. A check that
  // passed unchecked gets neither "passed" nor "failed" as its status, and its remark follows its
  // name after a colon.
  return (
    <>
      {error && <p data-failed>{said(error)}</p>}
      {assertions.length === 0 && <p className="kr-scenario-none">{t('scenario.noChecks')}</p>}
      <ul className="kr-scenario-lines">
        {assertions.map((assertion, index) => (
          <li key={index} data-status={assertion.passed ? !assertion.unchecked && 'passed' : 'failed'}>
            <CheckMark {...assertion} />
            {assertion.passed ? (
              <span>{said([assertion.name, assertion.unchecked].filter(Boolean).join(': '))}</span>
            ) : (
              <FailedCheck {...assertion} />
            )}
          </li>
        ))}
      </ul>
    </>
  )
}

function CheckMark({ passed, unchecked }: CheckedAssertion) {
  // Unchecked matters only for a check that passed; a failed one gets the cross in any case.
  const Icon = passed ? (unchecked ? CircleHelp : Check) : X
  return <Icon aria-hidden="true" />
}

function FailedCheck({ name, evidence, error }: CheckedAssertion) {
  const { t } = useTranslation()
  // Expected and actual may be null or undefined. They are turned into the words "null" and
  // "undefined", so that the reader sees which of the two it was.
  return (
    <div>
      <strong>{said(name)}</strong>
      {evidence && (
        <>
          {evidence.path && <code>{evidence.path}</code>}
          <h4>{t('scenario.expectedValue')}</h4>
          <ValueViewer value={evidence.expected ?? String(evidence.expected)} />
          <h4>{t('scenario.actualValue')}</h4>
          <ValueViewer value={evidence.actual ?? String(evidence.actual)} />
        </>
      )}
      {error && <p data-failed>{said(error)}</p>}
    </div>
  )
}

function Extracted({ step: { extracted = {} } }: { step: Step }) {
  const { t } = useTranslation()
  const values = Object.entries(extracted)
  if (values.length === 0) return <p className="kr-scenario-none">{t('scenario.nothingExtracted')}</p>
  // The names get the braces with which a plan refers to them: token is listed as {{token}}.
  return <NamedValues values={values.map(([name, value]) => [`{{${name}}}`, value])} />
}
