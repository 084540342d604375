import { create } from 'zustand'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'
import type { Side } from '../model/records'
import type { StructureFilter } from '../overview/file-signals'

export const codeViews = ['source', 'full', 'changes'] as const
/** A file as it is, with all its changes, or only what has changed. */
export type CodeView = (typeof codeViews)[number]

export const diffLayouts = ['unified', 'split'] as const
export type DiffLayout = (typeof diffLayouts)[number]

export interface CodePlace {
  path: string
  line: number
  side?: Side
}

interface ReviewView {
  /** Path of the file on view; empty before the first. */
  selected: string
  panel: 'overview' | 'structure' | 'source'
  /** Which part of the page a narrow window shows. */
  pane: 'files' | 'code' | 'review'
  codeView: CodeView
  diffLayout: DiffLayout
  /** Where the code has to scroll to. */
  jump?: CodePlace
  /** What the user has opened or closed, by a key of its own. */
  open: Record<string, boolean>
  isPacketOpen: boolean
  /** The code follows the running review, until the user goes elsewhere. */
  isFollowing: boolean
  structure: { filter: StructureFilter; limit: number; module: string; query: string }
}

const viewKey = 'quality.codeView'
const layoutKey = 'quality.diffLayout'

const stored = <Value extends string>(key: string, values: readonly Value[], otherwise: Value): Value =>
  values.find((value) => value === forgivingStorage.getItem(key)) ?? otherwise

/** What belongs to one project. */
const atStart: Omit<ReviewView, 'codeView' | 'diffLayout'> = {
  selected: '',
  panel: 'overview',
  pane: 'code',
  jump: undefined,
  open: {},
  isPacketOpen: false,
  isFollowing: false,
  structure: { filter: 'files', limit: 60, module: '', query: '' },
}

/** What the screens of the review show. */
export const useReviewView = create<ReviewView>()(() => ({
  ...atStart,
  codeView: stored(viewKey, codeViews, 'full'),
  diffLayout: stored(layoutKey, diffLayouts, 'unified'),
}))

const show = useReviewView.setState

export const beginAnew = (): void => show(atStart)

export function setCodeView(codeView: CodeView): void {
  forgivingStorage.setItem(viewKey, codeView)
  show({ codeView })
}

export function setDiffLayout(diffLayout: DiffLayout): void {
  forgivingStorage.setItem(layoutKey, diffLayout)
  show({ diffLayout })
}

export const toggleOpen = (key: string, isOpen: boolean): void =>
  show(({ open }) => ({ open: { ...open, [key]: isOpen } }))

export const showPanel = (panel: ReviewView['panel']): void => show({ panel, isFollowing: false })

/** Shows the code of a file. */
export const openFile = (path: string, view: { codeView?: CodeView; jump?: CodePlace } = {}): void =>
  show({ jump: undefined, ...view, selected: path, panel: 'source', pane: 'code', isFollowing: false })

// These choose a view for the moment; what the user has chosen is kept for the next start.

/** Shows what has changed in a file. */
export const openChanges = (path: string): void => openFile(path, { codeView: 'changes' })

/** Shows a line that has changed. */
export const openChange = (jump: CodePlace): void => openFile(jump.path, { codeView: 'changes', jump })

/** Shows a line among all others of its file. */
export const openInFile = (jump: CodePlace): void => openFile(jump.path, { codeView: 'full', jump })

export const openPacket = (): void => show({ isPacketOpen: true, pane: 'review' })

/** Shows what is being reviewed, as long as the user has not gone elsewhere. */
export function followReview(jump: CodePlace): void {
  if (!useReviewView.getState().isFollowing) return
  openChange(jump)
  show({ isFollowing: true })
}

export function stopFollowing(): void {
  if (useReviewView.getState().isFollowing) show({ isFollowing: false })
}
