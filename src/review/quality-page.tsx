/*
 * Chooses between a browser page, which can only explain the feature, and the desktop page, which
 * needs the bridge on `window`. The desktop page follows the project while it is mounted and lays
 * out a sidebar beside the workspace. Two stores feed it: one for the project and its quality, one
 * for the changes under review. The workspace combines their errors and their loading states, then
 * picks between the workbench and the welcome.
 */
import { type ReactNode, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { DesktopTitleBar } from '../platform/title-bar/desktop-title-bar'
import { Notice } from '../ui-kit/notice'
import { SegmentedControl } from '../ui-kit/segmented-control'
import { Splitter, SplitterHandle, SplitterPanel } from '../ui-kit/splitter'
import { useArrival } from '../ui-kit/use-arrival'
import { BackLink } from './back-link'
import { lostBeginning } from './model/records'
import { projectName } from './project/project-name'
import { ProjectSidebar } from './project/project-sidebar'
import { followProject, loadChanges, useReviewProject } from './project/review-project'
import { ScanPanel } from './project/scan-panel'
import { useQualityStore } from './quality-store'
import { QualityWelcome } from './quality-welcome'
import { useReviewView } from './workbench/review-view'
import { ReviewWorkbench } from './workbench/review-workbench'
import './quality-page.css'

/**
 * The review of a local project's changes.
 *
 * @param foot what every sidebar ends with
 */
export const QualityPage = ({ foot }: { foot: ReactNode }) =>
  window.qualityApi ? <QualityDesktopPage foot={foot} /> : <QualityBrowserPage foot={foot} />

/**
 * Gives the welcome no callback, and that is how the welcome knows that no folder can be opened
 * here.
 */
function QualityBrowserPage({ foot }: { foot: ReactNode }) {
  return (
    <div className="kr-quality" data-browser>
      <aside className="kr-project-sidebar">
        <BackLink />
        {foot}
      </aside>
      <QualityWelcome />
    </div>
  )
}

/**
 * The keys are the values that the view store keeps as `pane`, and the values are translation
 * keys. The order here is the order of the buttons.
 */
const panes = { files: 'qualityReview.files', code: 'qualityReview.codeView', review: 'qualityReview.title' }

function QualityDesktopPage({ foot }: { foot: ReactNode }) {
  const { t } = useTranslation()
  // The arrow hands the result of `followProject` to React as the cleanup, so following ends with
  // the page.
  useEffect(() => followProject(), [])
  const known = useQualityStore(({ snapshot }) => snapshot?.root)
  // The one that is being opened is on view before all of it is known.
  const root = useReviewProject(({ snapshot }) => snapshot?.root) ?? known
  const pane = useReviewView((state) => state.pane)
  // Without a root there is neither a pane attribute nor a pane switch. The switch writes straight
  // to the view store, and the attribute then follows from there.
  return (
    <div className="kr-quality" data-pane={root ? pane : undefined}>
      <DesktopTitleBar title={root ? `${projectName(root)} · ${t('quality.title')}` : t('quality.title')} />
      {root && (
        <nav className="kr-quality-panes">
          <SegmentedControl
            fluid
            value={pane}
            options={Object.entries(panes).map(([value, text]) => ({ value, label: t(text) }))}
            onValueChange={(next) => useReviewView.setState({ pane: next as typeof pane })}
          />
        </nav>
      )}
      <Splitter
        panels={[
          { id: 'files', minSize: '180px', maxSize: '420px' },
          { id: 'workspace', minSize: '560px' },
        ]}
        defaultSizes={[18, 82]}
        storageKey="quality.layout.files"
      >
        <SplitterPanel id="files">
          <ProjectSidebar foot={foot} />
        </SplitterPanel>
        <SplitterHandle id="files:workspace" />
        <SplitterPanel id="workspace" className="kr-quality-workspace">
          <Workspace />
        </SplitterPanel>
      </Splitter>
    </div>
  )
}

function Workspace() {
  const { t } = useTranslation()
  const stage = useArrival()
  const project = useQualityStore((state) => state.snapshot)
  const scanning = useQualityStore((state) => state.scanning)
  const qualityError = useQualityStore((state) => state.error)
  const snapshot = useReviewProject((state) => state.snapshot)
  const workspace = useReviewProject((state) => state.workspace)
  const loading = useReviewProject((state) => state.loading)
  const error = useReviewProject((state) => state.error)
  // One notice serves both stores, and the error of the review store wins when both have one. Its
  // text also decides the action: only `lostBeginning` offers to reset the baseline, any other
  // error offers a plain reload.
  const problem = error || qualityError
  // Both parts have to be there before the workbench is drawn. Its key is the root, so another
  // project mounts a fresh workbench, while a new snapshot of the same project keeps the one on
  // screen with its local state. The scan panel may stand above it, then in its quiet form.
  const isShown = snapshot && workspace
  return (
    <main ref={stage} tabIndex={-1} aria-label={t('quality.title')}>
      {problem && (
        <Notice
          variant="danger"
          action={
            problem === lostBeginning
              ? {
                  label: t('qualityReview.resetBaseline'),
                  // Starts the round anew, from a baseline that exists again.
                  onClick: () => void loadChanges({ scope: 'round', reset: true }),
                }
              : { label: t('qualityReview.refresh'), onClick: () => void loadChanges() }
          }
        >
          {problem}
        </Notice>
      )}
      {(loading || scanning || snapshot?.awaitsSymbols) && <ScanPanel isQuiet={Boolean(isShown)} />}
      {isShown ? (
        <ReviewWorkbench key={snapshot.root} snapshot={snapshot} workspace={workspace} />
      ) : (
        !project && !scanning && <QualityWelcome onChoose={() => void useQualityStore.getState().choose()} />
      )}
    </main>
  )
}
