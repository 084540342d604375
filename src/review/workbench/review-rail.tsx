/*
 * Shows the rail beside the code, with two tabs that switch one shared flag, isPacketOpen in the
 * view store. While it is set, the packet for the agent fills the rail; otherwise the comparison,
 * the run, the omitted paths and the results per file stand below each other. As the flag lives in
 * the store, a button elsewhere can open the packet too.
 */
import { useTranslation } from 'react-i18next'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { AgentPacket } from './agent-packet'
import { Comparison } from './comparison'
import { FileResults } from './file-results'
import { ReviewRun } from './review-run'
import { useReviewView } from './review-view'
import { useFindings } from './use-findings'

interface ReviewRailProps {
  snapshot: ProjectSnapshot
  workspace: ReviewWorkspace
}

/** Drives the review, and hands on what it found. */
export function ReviewRail({ snapshot, workspace }: ReviewRailProps) {
  const { t } = useTranslation()
  const isPacketOpen = useReviewView((state) => state.isPacketOpen)
  const { chosen } = useFindings()
  // Compares its own side with the flag, so exactly one of the two tabs is pressed at a time.
  const tab = (isPacket: boolean, label: string) => (
    <button
      type="button"
      aria-pressed={isPacket === isPacketOpen}
      onClick={() => useReviewView.setState({ isPacketOpen: isPacket })}
    >
      {label}
    </button>
  )
  return (
    <>
      <fieldset className="kr-rail-tabs">
        {tab(false, t('qualityReview.title'))}
        {tab(true, `${t('qualityReview.packet')} · ${chosen.length}`)}
      </fieldset>
      {isPacketOpen ? (
        <AgentPacket snapshot={snapshot} workspace={workspace} />
      ) : (
        <div className="kr-rail-page">
          <Comparison workspace={workspace} />
          <ReviewRun snapshot={snapshot} workspace={workspace} />
          <Omitted paths={[...new Set([...snapshot.skipped, ...workspace.omitted])]} />
          <FileResults workspace={workspace} />
        </div>
      )}
    </>
  )
}

/**
 * The caller passes the paths through a Set, so one that is both skipped and omitted is listed and
 * counted once, and can serve as key.
 */
function Omitted({ paths }: { paths: readonly string[] }) {
  const { t } = useTranslation()
  if (paths.length === 0) return null
  return (
    <details className="kr-omitted">
      <summary>{t('qualityReview.omitted', { count: paths.length })}</summary>
      <ul>
        {paths.map((path) => (
          <li key={path}>
            <bdi>{path}</bdi>
          </li>
        ))}
      </ul>
    </details>
  )
}
