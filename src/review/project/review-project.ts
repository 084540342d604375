import { create } from 'zustand'
import { errorText } from '../../base/error-text'
import { granted } from '../../bridge/answers'
import type { WorkspaceChoice } from '../../bridge/services/quality'
import { i18n } from '../../locales/i18n'
import type { ProjectSnapshot, ReviewScope, ReviewWorkspace, ScanProgress } from '../model/records'
import { openReviewRecords } from '../progress/review-records'
import { useQualityStore } from '../quality-store'
import { noteReviewScope, reviewScopeOf } from '../recent-projects'
import { beginAnew } from '../workbench/review-view'

interface ReviewProject {
  snapshot?: ProjectSnapshot
  workspace?: ReviewWorkspace
  /** The host still reads the project, and these are its first changes. */
  isBeginning: boolean
  scope: ReviewScope
  /** Of the ended round on view; empty for what is going on. */
  roundId: string
  loading: boolean
  /** Why the last load failed; empty when it did not. */
  error: string
  scanProgress: ScanProgress
}

const beginning: ScanProgress = { phase: 'discover', completed: 0, total: null }
const nothing: ReviewProject = {
  snapshot: undefined,
  workspace: undefined,
  scope: 'round',
  roundId: '',
  loading: false,
  error: '',
  scanProgress: beginning,
  isBeginning: false,
}

/** The changes under review. They stay while another page is shown. */
export const useReviewProject = create<ReviewProject>()(() => nothing)

const rootNow = () => useQualityStore.getState().snapshot?.root

let latest = 0
/** The host takes one project operation at a time. */
let last: Promise<unknown> = Promise.resolve()
/** Files have changed during a load. */
let isOutdated = false

/** Reads the changes; without a choice those that are on view. What was loaded before stays until they are there. */
export async function loadChanges(choice: Partial<WorkspaceChoice> = {}): Promise<void> {
  const { scope: shown, roundId: shownRound } = useReviewProject.getState()
  const { scope = shown, reset = false, roundId = shownRound } = choice
  const mine = ++latest
  isOutdated = false
  useReviewProject.setState({ loading: true, error: '', scanProgress: beginning })
  try {
    const asked = last.then(() =>
      askForChanges(reset ? { scope, reset } : { scope, roundId }, () => mine === latest),
    )
    last = asked.catch(() => {})
    const answer = await asked
    if (mine !== latest || !answer) return
    const { snapshot, reviewWorkspace: workspace } = answer
    await openReviewRecords(snapshot.root, workspace.formerRoot)
    if (mine !== latest) return
    noteReviewScope(snapshot.root, scope)
    useReviewProject.setState({ snapshot, workspace, scope, roundId: workspace.roundId, isBeginning: false })
  } catch (error) {
    if (mine === latest) useReviewProject.setState({ error: errorText(error) })
  }
  if (mine !== latest) return
  useReviewProject.setState({ loading: false })
  if (isOutdated) await loadChanges()
}

const busy = 'A project operation is already in progress.'
const mostTries = 8
const pauseMs = 500

/** Answers nothing once nobody wants it any more. */
async function askForChanges(choice: WorkspaceChoice, isWanted: () => boolean) {
  for (let attempt = 0; attempt < mostTries; attempt++) {
    if (!isWanted()) return undefined
    const answer = await window.qualityApi!.reviewWorkspace(choice)
    if (!isWanted()) return undefined
    if (answer.success || answer.error !== busy) {
      const changes = granted(answer, i18n.t('qualityErrors.reviewFailed', { status: 'IPC' }))
      // The host may still speak of the project that was open before.
      if (changes.snapshot.root === rootNow()) return changes
    }
    await new Promise((resolve) => setTimeout(resolve, pauseMs))
  }
  throw new Error(i18n.t('qualityErrors.reviewFailed', { status: 'busy' }))
}

function openProject(root: string | undefined): void {
  const { isBeginning, snapshot } = useReviewProject.getState()
  latest++
  isOutdated = false
  // Whoever reads the first changes already goes on reading.
  if (!isBeginning || snapshot?.root !== root) {
    useReviewProject.setState(nothing)
    beginAnew()
  }
  if (root) void loadChanges({ scope: reviewScopeOf(root), roundId: '' })
}

/** Shows the first changes of a project that is being opened. */
export function showFirstChanges(onShown = () => {}): () => void {
  const end = window.qualityApi?.onFirstChanges(async ({ root, workspace }) => {
    const mine = ++latest
    // Without them the load that follows says why.
    const isKnown = await openReviewRecords(root, workspace.formerRoot).then(
      () => true,
      () => false,
    )
    if (!isKnown || mine !== latest) return
    beginAnew()
    const symbolMap = { files: {} }
    useReviewProject.setState({
      ...nothing,
      isBeginning: true,
      loading: true,
      scope: workspace.scope,
      snapshot: { root, files: [], skipped: [], symbolMap, awaitsSymbols: true },
      workspace: { ...workspace, graph: { dependencies: {}, dependents: {} } },
    })
    onShown()
  })
  return end ?? (() => {})
}

/** Keeps the changes current for as long as somebody looks at them. */
export function followProject({ qualityApi } = window): () => void {
  const { snapshot, isBeginning } = useReviewProject.getState()
  const { scanning } = useQualityStore.getState()
  // Whoever comes back sees at once what was there, and soon what has changed since.
  if (snapshot && snapshot.root === rootNow()) void loadChanges()
  else if (!isBeginning || !scanning) openProject(rootNow())

  const endings = [
    useQualityStore.subscribe(({ snapshot, scanning }, before) => {
      const { isBeginning, snapshot: shown } = useReviewProject.getState()
      const hasFailed = before.scanning && !scanning && isBeginning && shown?.root !== snapshot?.root
      if (hasFailed || snapshot?.root !== before.snapshot?.root) openProject(snapshot?.root)
    }),
    showFirstChanges(),
    qualityApi!.onWorkspaceChanged(({ root }) => {
      const { loading, roundId, snapshot } = useReviewProject.getState()
      if (root !== rootNow()) return
      if (loading) isOutdated = true
      // An ended round stays as it is, but what its code belongs to may have been missing.
      else if (!roundId || snapshot?.awaitsSymbols) void loadChanges()
    }),
  ]
  return () => {
    for (const end of endings) end()
  }
}
