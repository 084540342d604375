/*
 * Turns the chosen findings into one Markdown text for copying, download or preview, and takes the
 * JSON report that an agent gives back. The choice lives in the triage store, so the checkboxes,
 * the text and the buttons work from the same list. Copying, downloading or previewing first notes
 * the chosen ids as given for the workspace's revision. AgentReport reads that note later to tell
 * acceptAgentReport which ids belong to a revision, so an answer can still be matched after the
 * code has moved on.
 */
import { type FormEvent, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { downloadText } from '../../platform/files/download'
import { Form } from '../../platform/form'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { IconButton } from '../../ui-kit/icon-button'
import { Check, Copy, Download, X } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { TextArea } from '../../ui-kit/text-area'
import { useCopy } from '../../ui-kit/use-copy'
import { VisibleText } from '../../ui-kit/visible-text'
import { AgentReportDetails } from '../code/agent-report-details'
import { acceptAgentReport } from '../model/agent-report'
import type { ReviewFinding } from '../model/findings'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { addReports, choose, noteGiven, setChosen, useTriage } from '../progress/triage'
import { buildAgentTaskPacket, packetFileName } from '../run/task-packet'
import { useReviewView } from './review-view'
import { useFindings } from './use-findings'

const copiedMs = 3000

interface AgentPacketProps {
  snapshot: ProjectSnapshot
  workspace: ReviewWorkspace
}

/** One text that takes the chosen findings to a coding agent, and the way back for its answer. */
export function AgentPacket({ snapshot, workspace }: AgentPacketProps) {
  const { t } = useTranslation()
  const { findings, visible, chosen } = useFindings()
  const [isFixAllowed, setFixAllowed] = useState(false)
  // One value serves both panels, so opening one closes the other; undefined means that both are
  // closed.
  const [shown, setShown] = useState<'preview' | 'report'>()
  const { outcome, copy } = useCopy(copiedMs)
  // Building looks up related code for each finding, so the text is kept until one of its inputs
  // changes. Preview, copy and download thereby hand out the same string.
  const text = useMemo(
    () => buildAgentTaskPacket(snapshot, workspace, chosen, isFixAllowed),
    [snapshot, workspace, chosen, isFixAllowed],
  )
  const isEmpty = chosen.length === 0
  const isCopied = outcome === 'copied'
  // Takes the same list that the text was built from, so what is noted matches what is handed out.
  const noteChosen = () => noteGiven(workspace.revision, chosen)
  // Whoever sees it may copy it by hand.
  useEffect(() => {
    // Runs again when the choice changes under an open preview, so a finding ticked at that point
    // is noted as well.
    if (shown === 'preview') noteGiven(workspace.revision, chosen)
  }, [shown, workspace.revision, chosen])
  // A press on the panel that is open closes it: with 'report' shown, 'report' gives undefined and
  // 'preview' gives 'preview'.
  const toggle = (part: typeof shown) => () => setShown(part === shown ? undefined : part)
  return (
    <section className="kr-rail-page kr-packet">
      <header>
        <label>
          <Checkbox checked={isFixAllowed} onChange={({ target }) => setFixAllowed(target.checked)} />
          {t('qualityReview.allowFix')}
        </label>
        <IconButton
          icon={<X />}
          label={t('qualityReview.close')}
          onClick={() => useReviewView.setState({ isPacketOpen: false })}
        />
      </header>
      <div className="kr-packet-actions">
        <Button
          variant="primary"
          leadingIcon={isCopied ? <Check /> : <Copy />}
          disabled={isEmpty}
          onClick={() => {
            // The note comes first and does not wait for the clipboard, so the ids are on record
            // whatever becomes of the copy.
            noteChosen()
            void copy(text)
          }}
        >
          {t(isCopied ? 'qualityReview.copied' : 'qualityReview.copy')}
        </Button>
        <Button
          leadingIcon={<Download />}
          disabled={isEmpty}
          onClick={() => {
            // A download leaves the page with no further word from the user, so this is the moment
            // to note it. The file name carries the first eight characters of the revision.
            noteChosen()
            downloadText(packetFileName(workspace), text, 'text/markdown;charset=utf-8')
          }}
        >
          {t('qualityReview.download')}
        </Button>
      </div>
      {outcome === 'failed' && <Notice variant="danger">{t('qualityReview.copyFailed')}</Notice>}
      <FindingChoice visible={visible} chosen={chosen} />
      <div className="kr-packet-actions">
        <Button
          size="xs"
          disabled={isEmpty}
          aria-expanded={shown === 'preview' && !isEmpty}
          onClick={toggle('preview')}
        >
          {t('qualityReview.previewPacket')}
        </Button>
        <Button size="xs" aria-expanded={shown === 'report'} onClick={toggle('report')}>
          {t('qualityReview.agentReport')}
        </Button>
      </div>
      {shown === 'preview' && !isEmpty && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
        <pre tabIndex={0}>
          <VisibleText>{text}</VisibleText>
        </pre>
      )}
      {shown === 'report' && <AgentReport revision={workspace.revision} findings={findings} />}
    </section>
  )
}

/**
 * Keeps no state of its own: each tick goes to the triage store, and the new choice comes back
 * through the props.
 */
function FindingChoice({ visible, chosen }: { visible: ReviewFinding[]; chosen: ReviewFinding[] }) {
  const { t } = useTranslation()
  // Lengths are enough to compare as long as chosen holds nothing outside visible. With 3 visible
  // and 2 chosen the box is neither full nor empty; with none visible it is off and unticked,
  // since 0 of 0 does not count as all.
  const isAll = visible.length > 0 && chosen.length === visible.length
  return (
    <div className="kr-packet-findings">
      <label>
        <Checkbox
          ref={(box) => {
            // HTML has no attribute for the half state, so it is set on the element itself. React
            // calls the ref again when the function is a new one, and passes null on release,
            // hence the check.
            if (box) box.indeterminate = chosen.length > 0 && !isAll
          }}
          checked={isAll}
          disabled={visible.length === 0}
          onChange={() => choose(isAll ? [] : visible.map(({ id }) => id))}
        />
        {t('qualityReview.selectAll')}
        <small>
          {chosen.length} / {visible.length}
        </small>
      </label>
      {visible.map((finding) => (
        <label key={finding.id}>
          <Checkbox
            checked={chosen.includes(finding)}
            onChange={({ target }) => setChosen(finding.id, target.checked)}
          />
          <span>
            {finding.priority} · <bdi>{finding.title}</bdi>
            <small title={finding.path}>
              {finding.path}:{finding.line}
            </small>
          </span>
        </label>
      ))}
    </div>
  )
}

/**
 * Serves as the placeholder, so the field stays empty and the button off until something is typed.
 * It shows the current revision, which a report has to name.
 */
const reportShape = (revision: string) =>
  JSON.stringify({ revision, results: [{ id: '…', assessment: 'confirmed', reason: '…' }] }, null, 2)

/**
 * Passes the pasted text to acceptAgentReport and what that returns to the store. Reports whose
 * finding is no longer among the present ones are listed here, as no card is left to show them.
 */
function AgentReport({ revision, findings }: { revision: string; findings: readonly ReviewFinding[] }) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const [outcome, setOutcome] = useState<'reportPending' | 'reportInvalid'>()
  const reports = useTriage((state) => state.reports)
  const given = useTriage((state) => state.given)
  const ids = findings.map(({ id }) => id)

  function accept(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    try {
      // The callback answers which ids are known for a revision: those noted as given, and for the
      // current one also all present findings. With given { r1: ['1'] } and r2 current with '2'
      // and '3', r1 yields ['1'] and r2 yields ['2', '3']. A revision with no note yields an empty
      // list.
      addReports(acceptAgentReport(text, (of) => [...(given[of] ?? []), ...(of === revision ? ids : [])]))
      setOutcome('reportPending')
    } catch {
      // Whatever was thrown, the user gets the same message. When acceptAgentReport throws,
      // addReports is not reached and the store stays as it was.
      setOutcome('reportInvalid')
    }
  }

  return (
    <Form name="agent report" className="kr-packet-report" onSubmit={accept}>
      <p>{t('qualityReview.agentReportHint')}</p>
      <TextArea
        rows={8}
        aria-label={t('qualityReview.agentReport')}
        placeholder={reportShape(revision)}
        value={text}
        onChange={({ target }) => {
          setText(target.value)
          // The message speaks of the text last submitted, so it goes as soon as that text is
          // edited.
          setOutcome(undefined)
        }}
      />
      <Button type="submit" size="xs" disabled={!text.trim()}>
        {t('qualityReview.recordReport')}
      </Button>
      <p role="status">{outcome && t(`qualityReview.${outcome}`)}</p>
      {/* The others stand with their findings. */}
      {reports
        .filter(({ id }) => !ids.includes(id))
        .map((report, index) => (
          <AgentReportDetails key={index} report={report} />
        ))}
    </Form>
  )
}
