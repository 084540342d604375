import { create } from 'zustand'
import { modelConnected } from '../../ai/ai-backend'
import { errorText } from '../../base/error-text'
import { recordOf } from '../../base/record'
import { granted } from '../../bridge/answers'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { setMember } from '../../openapi/document'
import { isSameOperation } from '../../openapi/operation-ref'
import { withOperation } from '../../openapi/path-item'
import { findOperation } from '../../openapi/reading/operations'
import { goTo } from '../../platform/navigation'
import { useCodeScanDialogOpenStore } from '../../platform/panels/code-scan-dialog-store'
import { onlyOperation } from '../../reference/definition/definition-document'
import { appToaster } from '../../ui-kit/app-toaster'
import { codeScan, validDocument } from '../code-scan-service'
import { type BegunReview, begunReview, createGapReview, type GapReviewRun } from '../gaps/gap-review'
import { type DiscoveredRoute, mergeDiscoveredRoutes, readDiscoveredRoutes } from '../model/discovered-routes'
import { asInDocument } from '../model/in-document'
import { mergeReviewedOperations } from '../model/merge-reviewed-operations'
import type { GapReview, ScannedService, ScanOperation, ScanResult, ScanSidecar } from '../model/records'
import { atRightAddresses } from '../model/right-addresses'
import { inPathOrder, referenceOf } from '../model/routes'
import { componentsOf, reportOf } from '../model/scan-result'
import { spelledAs } from '../model/spelled-paths'
import { toScanOperation } from '../model/to-scan-operation'
import { withoutUnserved } from '../model/unserved-operations'
import { beginWithDocument, mergeInto, type ScanStart } from './begin-with-document'

export interface LiveScan {
  step: 'intro' | 'scanning' | 'result' | 'review' | 'importing' | 'finished'
  isPicking: boolean
  /** The chosen folder; empty before there is one. */
  root: string
  /** What the last scan has left there. */
  previousSidecar: ScanSidecar | null
  /** What answers requests in a folder that has several programs; one of them may be looked at alone. */
  services?: { root: string; all: ScannedService[] }
  phase: 'analyze' | 'extract'
  discovered: readonly DiscoveredRoute[]
  result?: ScanResult
  /** The document that the result began with, as it was then; absent where none came from this folder. */
  start?: ScanStart
  /** What the code has and that document has not: somebody took it out, or it has come back without. */
  leftOut: readonly ScanOperation[]
  /** The result's document before it was last completed. */
  before?: OpenApiDocument
  review?: GapReviewRun
  /** The document that the result goes into; absent for a new one. */
  target?: string
  error: string
  warning: string
}

const atRest: LiveScan = {
  step: 'intro',
  isPicking: false,
  root: '',
  previousSidecar: null,
  services: undefined,
  phase: 'analyze',
  discovered: [],
  result: undefined,
  start: undefined,
  leftOut: [],
  before: undefined,
  review: undefined,
  target: undefined,
  error: '',
  warning: '',
}

/** The scan that is going on, whether or not its dialog is open. */
export const useLiveScan = create<LiveScan>()(() => atRest)
const { getState: get, setState: set } = useLiveScan

/** A scan can be repeated; what people have added to its result can't. */
const key = recordKey('', 'form', 'scan')
const reviewKey = recordKey('', 'form', 'scan review')
type Completed = Pick<
  LiveScan,
  'root' | 'previousSidecar' | 'services' | 'before' | 'result' | 'start' | 'leftOut'
>

/** Shows what was completed, or under review, before the application ended. */
export async function resumeScan(): Promise<void> {
  await documentRecords.fill('')
  const completed = documentRecords.get(key) as Completed | undefined
  if (!completed || get() !== atRest) return
  set({ ...completed, step: 'result' })
  const begun = documentRecords.get(reviewKey) as BegunReview | undefined
  const reviews = completed.result?.gapReviews?.filter(({ id }) => begun?.reviews.includes(id)) ?? []
  if (reviews.length > 0) showReview(inPathOrder(reviews), begun)
}

function forget(...keys: string[]) {
  for (const each of keys) if (documentRecords.get(each)) documentRecords.keep(each, undefined)
}

function keepCompleted() {
  const { root, previousSidecar, services, before, result, start, leftOut } = get()
  documentRecords.keep(key, {
    root,
    previousSidecar,
    services,
    before,
    result,
    start,
    leftOut,
  } satisfies Completed)
}

/** Rises with each new step: what an earlier one still finds out has no say any more. */
let turn = 0

async function perform(
  work: (isCurrent: () => boolean) => Promise<Partial<LiveScan>>,
  failed: Partial<LiveScan>,
): Promise<void> {
  const mine = ++turn
  const isCurrent = () => mine === turn
  const outcome = await work(isCurrent).catch((error) => ({ ...failed, error: errorText(error) }))
  if (isCurrent()) set(outcome)
}

export async function chooseFolder(): Promise<void> {
  if (get().isPicking) return
  set({ isPicking: true, error: '' })
  await perform(
    async () => {
      const { root, previousSidecar = null } = granted(
        await codeScan().selectFolder(),
        i18n.t('codeScan.pickFailed'),
      )
      return { isPicking: false, ...(root && { root, previousSidecar, services: undefined }) }
    },
    { isPicking: false },
  )
}

export async function startScan(): Promise<void> {
  set({ step: 'scanning', phase: 'analyze', discovered: [], error: '' })
  await perform(
    async (isCurrent) => {
      const unfollow = codeScan().onProgress(({ phase, detail }) => {
        if (!isCurrent()) return
        if (phase === 'analyze' || phase === 'extract') set({ phase })
        if (phase !== 'routes-discovered') return
        set(({ discovered }) => ({
          discovered: mergeDiscoveredRoutes(discovered, readDiscoveredRoutes(detail)),
        }))
      })
      try {
        const { root, previousSidecar } = get()
        const found = granted(await codeScan().run(root), i18n.t('codeScan.scanFailed'))
        const begun = await beginWithDocument(root, previousSidecar, found)
        if (isCurrent()) forget(key, reviewKey)
        const all = found.report.services
        return {
          step: 'result',
          before: undefined,
          start: undefined,
          ...begun,
          ...(all && { services: { root, all } }),
        }
      } finally {
        unfollow()
      }
    },
    { step: 'intro' },
  )
}

/** Looks at one of several services alone, or at all of them together for an empty folder. */
export async function chooseService(folder: string): Promise<void> {
  const { services } = get()
  if (!services) return
  try {
    const { root, previousSidecar } = granted(await codeScan().selectService(services.root, folder))
    if (get().services !== services) return
    set({ root, previousSidecar })
    await startScan()
  } catch (error) {
    set({ error: errorText(error) })
  }
}

/** Another folder may be better; the chosen one stays until then. */
export const backToFolder = (): void => set({ step: 'intro' })

/** What was found is given up, and what is going on is stopped. */
export function endScan(): void {
  const { step, review } = get()
  turn++
  review?.end()
  if (step === 'scanning') void codeScan().cancel()
  set(atRest)
  forget(key, reviewKey)
}

export async function reviewGaps(references: ReadonlySet<string>): Promise<void> {
  const { result } = get()
  if (!result || !(await modelConnected()) || get().result !== result) return
  const reviews = inPathOrder(result.gapReviews ?? []).filter((review) => references.has(referenceOf(review)))
  if (reviews.length === 0) return set({ error: i18n.t('scanFlow.noEvidence') })
  keepCompleted()
  void showReview(reviews).proposeAll()
}

function showReview(reviews: GapReview[], begun?: BegunReview): GapReviewRun {
  const result = get().result!
  const review = createGapReview({
    reviews,
    begun,
    project: result.project,
    onFinalized: (document, operations) =>
      complete(
        result,
        mergeReviewedOperations(result.document, document, result.project.operations, operations),
        operations,
      ),
  })
  review.store.subscribe((state, before) => {
    if (get().review !== review) return
    documentRecords.keep(reviewKey, begunReview(review))
    if (before.isAskingAll && !state.isAskingAll) tellWhoeverIsAway(state.error)
  })
  set({ step: 'review', review, error: '' })
  return review
}

/** A model needs hours for a large project, and nobody keeps looking at it. */
function tellWhoeverIsAway(description: string) {
  const { open, setOpen } = useCodeScanDialogOpenStore.getState()
  if (open) return
  appToaster.create({
    type: 'info',
    title: i18n.t('codeScan.reviewEnded'),
    ...(description && { description }),
    closable: true,
    duration: Number.POSITIVE_INFINITY,
    action: {
      label: i18n.t('common.open'),
      onClick: () => {
        setOpen(true)
        goTo('/spec')
      },
    },
  })
}

export function leaveReview(): void {
  get().review?.end()
  set({ step: 'result', review: undefined })
  forget(reviewKey)
}

/** Takes over what a person has written about an operation. */
export async function saveOperation(operation: ScanOperation, edited: Operation): Promise<void> {
  const { result } = get()
  if (!result) return
  const { document, project } = result
  const paths = { ...document.paths }
  setMember(paths, operation.path, withOperation(paths[operation.path], operation.method, edited))
  const operations = project.operations.map((one) =>
    isSameOperation(one, operation) ? toScanOperation(one, edited, document) : one,
  )
  await complete(result, { ...document, paths }, operations)
}

let adding = Promise.resolve()

/** Brings an operation into the document that this had no more, with the types that it needs. */
export function addLeftOut(operation: ScanOperation): Promise<void> {
  // Each goes into the document that the one before has left.
  adding = adding.then(() => bringBack(operation))
  return adding
}

async function bringBack(operation: ScanOperation): Promise<void> {
  const { result, leftOut } = get()
  if (!result || !leftOut.includes(operation)) return
  try {
    const code = recordOf(result.sidecar.document) as OpenApiDocument
    const { [operation.path]: _, ...others } = code.paths ?? {}
    const found = { ...code, paths: { ...others, ...onlyOperation(code, operation).paths } }
    const before = { routes: [], document: { ...code, paths: others } }
    const { document } = await mergeInto(result.document, found, before)
    const path = spelledAs(document)(operation.path)
    const added = asInDocument({ ...operation, path }, document)
    if (get().result !== result || !added) return
    await complete(result, document, [...result.project.operations, added])
    set({ leftOut: leftOut.filter((one) => one !== operation) })
    keepCompleted()
  } catch (error) {
    set({ error: errorText(error) })
  }
}

/** The scan knows more now than its code has told. */
async function complete(
  known: ScanResult,
  completed: OpenApiDocument,
  operations: ScanOperation[],
): Promise<void> {
  const whole = { ...known, document: completed, project: { ...known.project, operations } }
  const moved = atRightAddresses(withoutUnserved(whole))
  const document = validDocument(await codeScan().validateDocument(moved.document))
  if (get().result !== known) return
  const project = { ...moved.project, components: componentsOf(document, known.project.components) }
  const result = { ...moved, project, document, documentValid: true, report: reportOf(project, known.report) }
  const isUnserved = (one: ScanOperation) =>
    operations.some((other) => other.served === false && isSameOperation(one, other)) &&
    !findOperation(document, one)
  const leftOut = [...get().leftOut, ...known.project.operations.filter(isUnserved)]
  set({ before: known.document, result, leftOut, step: 'result', review: undefined })
  keepCompleted()
  forget(reviewKey)
}
