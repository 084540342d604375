/*
 * Lays out the code and the review rail side by side and keeps the stores in step with the project
 * it is given. When the snapshot or workspace changes, effects open the stored decisions, show the
 * matching review and make sure that a file is selected. The code panel and the rail then read
 * these stores themselves. While a review runs, its current place moves the code along, until the
 * user acts in the code panel.
 */
import { useEffect, useLayoutEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { AdaptiveSplit } from '../../ui-kit/adaptive-split'
import { Button } from '../../ui-kit/button'
import { SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { CodeView } from '../code/code-view'
import { prepareColors } from '../code/colored-text'
import { languageOfPath } from '../code/language-of-path'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { fileOf } from '../model/related-code'
import { changeOf, omissionOf } from '../model/review-context'
import { ChangeOverview } from '../overview/change-overview'
import { ProjectOverview } from '../overview/project-overview'
import { openReadMarks } from '../progress/read-marks'
import { findingLanguage } from '../progress/review-language'
import { openTriage } from '../progress/triage'
import { ScanPanel } from '../project/scan-panel'
import { showReview, useLiveReview } from '../run/live-review'
import { ReviewRail } from './review-rail'
import { followReview, openPacket, showPanel, stopFollowing, useReviewView } from './review-view'
import { useFindings } from './use-findings'
import './review-workbench.css'

interface ReviewWorkbenchProps {
  snapshot: ProjectSnapshot
  workspace: ReviewWorkspace
}

/** The changes of a project, and beside them what a model and the user think of them. */
export function ReviewWorkbench({ snapshot, workspace }: ReviewWorkbenchProps) {
  useOpenReview(snapshot, workspace)
  return (
    <AdaptiveSplit
      panels={[
        { id: 'code', minSize: '300px' },
        { id: 'review', minSize: '280px', maxSize: '560px' },
      ]}
      defaultSizes={[72, 28]}
      storageKey="quality.layout.review"
    >
      <SplitterPanel id="code" className="kr-review-code">
        <CodePanel snapshot={snapshot} workspace={workspace} />
      </SplitterPanel>
      <SplitterHandle id="code:review" />
      <SplitterPanel id="review" className="kr-review-rail">
        <ReviewRail snapshot={snapshot} workspace={workspace} />
      </SplitterPanel>
    </AdaptiveSplit>
  )
}

/** Brings back what belongs to these changes, in the user's language, and goes along with the running review. */
function useOpenReview(snapshot: ProjectSnapshot, workspace: ReviewWorkspace) {
  // Another language has findings of its own.
  useTranslation()
  // Read anew on each render; the hook above renders again when the language changes. The value
  // serves only as a dependency, which makes the review be shown again.
  const language = findingLanguage()
  const { root } = snapshot
  // Layout effects run in the order they are written and before the browser paints, so decisions
  // and read marks of this root are opened before the review is shown. A new snapshot of the same
  // root does not open them again.
  useLayoutEffect(() => {
    openTriage(root)
    openReadMarks(root)
  }, [root])
  // What showReview returns goes to React as the cleanup of the effect, so it must be nothing or a
  // function.
  useLayoutEffect(() => showReview(snapshot, workspace), [language, snapshot, workspace])

  useLayoutEffect(() => {
    // Reads the selection without subscribing to it, so this check runs for a new snapshot or
    // workspace and not whenever the user picks another file.
    const { selected } = useReviewView.getState()
    const isThere =
      changeOf(workspace, selected) || omissionOf(workspace, selected) || fileOf(snapshot, selected)
    if (isThere) return
    // A selection that is neither changed, omitted nor in the snapshot gives way to the first
    // change, then to the first file, then to the empty path. Coming from a project with a.ts to
    // one that has only b.ts, the selection becomes b.ts.
    const first = workspace.changes[0] ?? snapshot.files[0]
    useReviewView.setState({ selected: first?.path ?? '' })
  }, [snapshot, workspace])

  // The list has one language per change, repeats included. As above, the result is handed to
  // React as cleanup.
  useEffect(() => prepareColors(workspace.changes.map(({ path }) => languageOfPath(path))), [workspace])

  // Only a new place moves the code. Once the user has stopped following, followReview drops the
  // places that come after.
  const place = useLiveReview((state) => state.place)
  useEffect(() => {
    if (place) followReview(place)
  }, [place])
}

/**
 * Ends of the text keys: the source panel, for one, is labelled by qualityReview.view_source.
 */
const panels = { overview: 'overview', structure: 'projectStructure', source: 'view_source' } as const

/**
 * The handlers on the outer element run in the capture phase, so they stop following before a
 * control inside reacts, and even if that control stops the event. The rail lies outside this
 * element, so pressing start there does not end the following it has just begun.
 */
function CodePanel({ snapshot, workspace }: ReviewWorkbenchProps) {
  const { t } = useTranslation()
  const shown = useReviewView(({ panel }) => panel)
  const { chosen } = useFindings()
  return (
    <div onPointerDownCapture={stopFollowing} onWheelCapture={stopFollowing} onKeyDownCapture={stopFollowing}>
      <fieldset className="kr-review-panels">
        {(['overview', 'structure', 'source'] as const).map((panel) => (
          <Button
            key={panel}
            size="xs"
            variant="ghost"
            aria-pressed={panel === shown}
            onClick={() => showPanel(panel)}
          >
            {t(`qualityReview.${panels[panel]}`)}
          </Button>
        ))}
      </fieldset>
      <div className="kr-review-panel">
        {shown === 'overview' && (
          <ChangeOverview workspace={workspace} awaitsSymbols={snapshot.awaitsSymbols} />
        )}
        {shown === 'structure' &&
          (snapshot.awaitsSymbols ? (
            <ScanPanel />
          ) : (
            <ProjectOverview snapshot={snapshot} graph={workspace.graph} />
          ))}
        {shown === 'source' && <CodeView snapshot={snapshot} workspace={workspace} />}
      </div>
      <footer className="kr-review-foot">
        <small>{t('qualityReview.readHint')}</small>
        <span>{t('qualityReview.selectedCount', { count: chosen.length })}</span>
        <Button size="xs" disabled={chosen.length === 0} onClick={openPacket}>
          {t('qualityReview.packet')}
        </Button>
      </footer>
    </div>
  )
}
