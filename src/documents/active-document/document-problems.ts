import { create } from 'zustand'
import { inQuiet } from '../../base/steps'
import type { TextPlace } from '../../editor'
import type { Position } from '../../editor/engine/text-range'
import {
  type DocumentProblem,
  documentProblems,
  isSameProblem,
} from '../../openapi/validate/document-problems'
import { goTo, shownPath } from '../../platform/navigation'
import { useViewModeStore } from '../../platform/panels/view-mode-store'
import { createFrozenSelector } from '../../ui-kit/keep-alive'
import { type ActiveSpec, getActiveSpec, onActiveSpec } from './active-spec'
import { readFilesBeside } from './files-beside'

interface ProblemStore {
  problems: readonly DocumentProblem[]
  /** What its text has to show: the place of keys, or one of its own. A new one asks anew. */
  asked?: TextPlace
}

const store = create<ProblemStore>()(() => ({ problems: [] }))

/** What is wrong with the document on the screen, and what its text has to show of it. */
export const useDocumentProblems = createFrozenSelector(store)

/** Who still writes a reference, or goes on to declare a parameter, needs no word about it. */
const pause = 600
let timer: ReturnType<typeof setTimeout> | undefined

function follow({ document, whole, documentId }: ActiveSpec, before?: ActiveSpec) {
  if (documentId !== before?.documentId) store.setState({ problems: [], asked: undefined })
  if (document === before?.document && whole === before?.whole) return
  clearTimeout(timer)
  if (document) timer = setTimeout(() => void look(document), pause)
}
onActiveSpec(follow)
follow(getActiveSpec())

async function look(document: NonNullable<ActiveSpec['document']>) {
  const isCurrent = () => getActiveSpec().document === document
  const all = await inQuiet(documentProblems(document), isCurrent)
  const found = all && (await withoutFoundFiles(all))
  if (!found || !isCurrent()) return
  const { problems } = store.getState()
  // The marks in the text move with it: only others have to be found anew.
  const isSame =
    found.length === problems.length && found.every((problem, at) => isSameProblem(problem, problems[at]))
  if (!isSame) store.setState({ problems: found })
}

/** Only of the files beside a document can be said whether they are there. */
async function withoutFoundFiles(problems: DocumentProblem[]): Promise<DocumentProblem[]> {
  const outside = [...new Set(problems.flatMap(({ outside }) => outside ?? []))]
  const { documentId } = getActiveSpec()
  if (outside.length === 0 || !documentId) return problems
  const { references } = await readFilesBeside(documentId, outside)
  return problems.filter(({ outside }) => !outside || (references[outside] ?? outside) === outside)
}

/** Leads to a place in the text of the document: that of a problem, say. */
export function showInText(place: Readonly<TextPlace>): void {
  if (shownPath() !== '/spec') goTo('/spec')
  useViewModeStore.getState().setViewMode('yaml')
  store.setState({ asked: Array.isArray(place) ? [...place] : { ...(place as Position) } })
}
