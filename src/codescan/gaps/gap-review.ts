import { createStore, type StoreApi } from 'zustand'
import { errorText } from '../../base/error-text'
import { tryJson } from '../../base/try-json'
import { granted } from '../../bridge/answers'
import { i18n } from '../../locales/i18n'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { isSameOperation } from '../../openapi/operation-ref'
import { codeScan, validDocument } from '../code-scan-service'
import { namedSchemas } from '../model/named-schemas'
import { checkEditedProposal, proposalDraftText } from '../model/proposal-draft'
import type { GapResolution, GapReview, ReviewStep, ScanOperation, ScanProject } from '../model/records'
import { routeDocument } from '../model/route-document'
import { spelledOut } from '../model/spelled-out'
import { proposalFailure, ServiceFailure } from './proposal-failure'
import { modelName, scanAiSettings } from './scan-model'

export interface RouteReview {
  status: 'idle' | 'loading' | 'proposed' | 'accepted' | 'rejected' | 'error'
  resolution?: GapResolution
  /** The proposal as JSON, as the user may have edited it. */
  draft: string
  /** The operation with what the draft says; absent while that can't be applied. */
  preview?: ScanOperation
  error: string
}

export interface GapReviewState {
  /** All of the project, with what was accepted. */
  operations: readonly ScanOperation[]
  /** By the id of the review. */
  routes: Record<string, RouteReview>
  /** What the model is at, by the id of the review. */
  steps: Record<string, ReviewStep>
  /** The model has said what it can about these, or failed. */
  processed: ReadonlySet<string>
  isAskingAll: boolean
  /** Until all were asked about, if it goes on as it went so far. */
  msLeft?: number
  stop: 'none' | 'stopping' | 'stopped'
  isFinalizing: boolean
  error: string
}

/** What is worth keeping of a review: what the model has said, and what the user made of it. */
export interface BegunReview {
  /** By their ids. */
  reviews: string[]
  routes: Record<string, RouteReview>
  /** Those that are no longer as the scan has left them. */
  operations: ScanOperation[]
}

export const begunReview = ({ reviews, project, store }: GapReviewRun): BegunReview => {
  const { routes, operations } = store.getState()
  return {
    reviews: reviews.map(({ id }) => id),
    routes,
    operations: operations.filter((operation) => !project.operations.includes(operation)),
  }
}

export interface GapReviewOptions {
  reviews: readonly GapReview[]
  project: ScanProject
  /** Takes over what was accepted; its failure is shown in the review. */
  onFinalized: (document: OpenApiDocument, operations: ScanOperation[]) => Promise<void>
  /** Where an earlier one ended with the application. */
  begun?: BegunReview
}

/** A model's proposals for operations of a scan, and what the user makes of them. */
export interface GapReviewRun extends GapReviewOptions {
  store: StoreApi<GapReviewState>
  /** Who is asked. */
  model: string
  propose: (review: GapReview) => Promise<void>
  /** Asks about all that have no proposal yet, one after the other; a service that answers nobody ends that. */
  proposeAll: () => Promise<void>
  stop: () => Promise<void>
  edit: (review: GapReview, draft: string) => void
  accept: (review: GapReview) => void
  reject: (review: GapReview) => void
  undo: (review: GapReview) => void
  /** Answers whether it was taken over. */
  finalize: () => Promise<boolean>
  /** Nobody wants to hear of it any more. */
  end: () => void
}

const untouched: RouteReview = { status: 'idle', draft: '', error: '' }

export const routeOf = ({ routes }: GapReviewState, { id }: GapReview): RouteReview => routes[id] ?? untouched

export const operationOf = (
  { operations }: Pick<GapReviewState, 'operations'>,
  review: GapReview,
): ScanOperation | undefined => operations.find((operation) => isSameOperation(operation, review))

/** There is something to accept. */
export const isReady = ({ status, preview, error }: RouteReview): boolean =>
  status === 'proposed' && preview !== undefined && !error

export const isDecided = ({ status, resolution }: RouteReview): boolean =>
  status === 'accepted' || status === 'rejected' || resolution?.outcome !== undefined

/** The model has said nothing of it yet. */
export const isOpen = ({ status }: RouteReview): boolean => status === 'idle' || status === 'error'

export const isBusy = ({ isAskingAll, routes }: GapReviewState): boolean =>
  isAskingAll || Object.values(routes).some(({ status }) => status === 'loading')

export function createGapReview(options: GapReviewOptions): GapReviewRun {
  const { reviews, project, onFinalized, begun } = options
  const model = modelName()
  // Nobody waits for the answers that were still to come.
  const routes = Object.entries(begun?.routes ?? {}).filter(([, { status }]) => status !== 'loading')
  const store = createStore<GapReviewState>()(() => ({
    operations: project.operations.map(
      (operation) => begun?.operations.find((one) => isSameOperation(one, operation)) ?? operation,
    ),
    routes: Object.fromEntries(routes),
    steps: {},
    processed: new Set(routes.map(([id]) => id)),
    isAskingAll: false,
    stop: 'none',
    isFinalizing: false,
    error: '',
  }))
  const { getState: get, setState: set } = store
  /** Rises when the user stops: answers to what was asked before then count no more. */
  let turn = 0

  const patch = (review: GapReview, change: Partial<RouteReview>) =>
    set((state) => ({
      routes: { ...state.routes, [review.id]: { ...routeOf(state, review), ...change } },
    }))
  const replaceOperation = (review: GapReview, change: (operation: ScanOperation) => ScanOperation) =>
    set(({ operations }) => ({
      operations: operations.map((one) => (isSameOperation(one, review) ? change(one) : one)),
    }))
  const concluded = (
    operation: ScanOperation,
    outcome: NonNullable<ScanOperation['review']>['outcome'],
  ): ScanOperation => ({ ...operation, review: { outcome, at: new Date().toISOString(), model } })

  /** The review as its operation is now, with the schemas that this and what is proposed for it speak of. */
  function current(review: GapReview, proposed?: GapResolution): GapReview {
    const operation = operationOf(get(), review)
    const gaps = operation?.gaps ?? review.gaps
    const contract = operation && spelledOut(operation, project).whole
    const components = Object.fromEntries(project.components.map(({ name, schema }) => [name, schema]))
    const schemas = Object.fromEntries(
      namedSchemas([contract, proposed], components).map((name) => [name, ownMember(components, name)]),
    )
    const { securitySchemes, servers } = project
    const known = { contract, schemas, securitySchemes, ...(servers !== undefined && { servers }) }
    return { ...review, gaps, request: { ...review.request, gaps, ...known } }
  }

  async function ask(review: GapReview): Promise<GapResolution> {
    const { id } = review
    const note = (step: ReviewStep) => set(({ steps }) => ({ steps: { ...steps, [id]: step } }))
    note({ review: id, doing: 'handler' })
    const unfollow = codeScan().onProgress(({ phase, detail = '' }) => {
      const step = phase === 'ai-gap-request' ? (tryJson(detail) as ReviewStep | undefined) : undefined
      if (step?.review === id) note(step)
    })
    try {
      const answer = await codeScan().proposeGap(current(review), scanAiSettings())
      if (!answer.success || !answer.resolution) throw proposalFailure(answer)
      return answer.resolution
    } finally {
      unfollow()
    }
  }

  /** Works out what the operation will be, unless the draft has changed meanwhile. */
  async function tryOut(review: GapReview, draft: string, read: () => GapResolution): Promise<void> {
    let outcome: Partial<RouteReview>
    try {
      const decision = { action: 'accept', resolution: read() } as const
      const known = spelledOut(operationOf(get(), review)!, project)
      const answer = granted(
        await codeScan().applyGap([known.whole], current(review, decision.resolution), decision),
      )
      if (!answer.applied) throw new Error(i18n.t('codeScan.aiNothingFilled'))
      const operation = known.asReferences(answer.operation)
      // Found now, a fault is that of one proposal; found at the end, it would be that of them all.
      validDocument(await codeScan().validateDocument(routeDocument(project, operation)))
      outcome = { preview: operation, error: '' }
    } catch (error) {
      outcome = { preview: undefined, error: errorText(error) }
    }
    if (routeOf(get(), review).draft === draft) patch(review, outcome)
  }

  async function propose(review: GapReview): Promise<ServiceFailure | undefined> {
    const mine = turn
    let failure: ServiceFailure | undefined
    patch(review, { status: 'loading', error: '' })
    try {
      const resolution = await ask(review)
      if (mine !== turn) return
      const { outcome } = resolution
      const draft = proposalDraftText(resolution)
      patch(review, { resolution, draft, preview: undefined })
      if (outcome) replaceOperation(review, (operation) => concluded(operation, outcome))
      else await tryOut(review, draft, () => resolution)
      if (mine === turn) patch(review, { status: 'proposed' })
    } catch (error) {
      if (mine === turn) patch(review, { status: 'error', error: errorText(error) })
      if (error instanceof ServiceFailure) failure = error
    }
    if (mine === turn) set(({ processed }) => ({ processed: new Set(processed).add(review.id) }))
    return failure
  }

  const run: GapReviewRun = {
    ...options,
    store,
    model,
    async propose(review) {
      if (isBusy(get())) return
      set({ stop: 'none', error: '' })
      await propose(review)
    },

    async proposeAll() {
      if (isBusy(get())) return
      const mine = turn
      set({ stop: 'none', error: '', isAskingAll: true, msLeft: undefined })
      const open = reviews.filter((review) => isOpen(routeOf(get(), review)))
      // The first takes longer: the model reads the whole program before it.
      let firstAt = 0
      let last: string | undefined
      let repeated = 0
      for (const [index, review] of open.entries()) {
        // Somebody may have mended its last proposal meanwhile.
        if (!isOpen(routeOf(get(), review))) continue
        const failure = await propose(review)
        if (mine !== turn) return
        if (index === 0) firstAt = Date.now()
        const left = open.length - index - 1
        repeated = failure && failure.message === last ? repeated + 1 : 0
        last = failure?.message
        set({
          msLeft: index > 0 && !failure ? ((Date.now() - firstAt) / index) * left : undefined,
          error: (repeated > 0 && last) || '',
        })
        if (!failure || left === 0) continue
        const pauseMs = failure.pausesMs[repeated]
        if (pauseMs === undefined) {
          set({ stop: 'stopped' })
          break
        }
        await new Promise((resolve) => setTimeout(resolve, pauseMs))
        if (mine !== turn) return
      }
      set({ isAskingAll: false })
    },

    async stop() {
      turn++
      set({ stop: 'stopping', error: '' })
      try {
        granted(await codeScan().cancel())
      } catch {
        return set({ stop: 'none', error: i18n.t('scanFlow.stopFailed') })
      }
      for (const review of reviews) {
        if (routeOf(get(), review).status === 'loading') patch(review, { status: 'idle' })
      }
      set({ stop: 'stopped', isAskingAll: false })
    },

    edit(review, draft) {
      const { resolution } = routeOf(get(), review)
      if (!resolution) return
      patch(review, { status: 'proposed', draft, preview: undefined, error: '' })
      void tryOut(review, draft, () => checkEditedProposal(draft, resolution))
    },

    accept(review) {
      const route = routeOf(get(), review)
      if (!isReady(route)) return
      replaceOperation(review, () => concluded(route.preview!, 'applied'))
      patch(review, { status: 'accepted' })
    },
    reject: (review) => patch(review, { status: 'rejected', error: '' }),
    undo(review) {
      const original = operationOf(project, review)
      if (original) replaceOperation(review, () => original)
      patch(review, { status: 'proposed' })
      // One that could not be applied says so again.
      const { preview, draft } = routeOf(get(), review)
      if (!preview) run.edit(review, draft)
    },

    async finalize() {
      set({ isFinalizing: true, error: '' })
      try {
        const operations = [...get().operations]
        const answer = await codeScan().finalizeReview({ ...project, operations })
        await onFinalized(validDocument(answer), operations)
        return true
      } catch (error) {
        set({ error: errorText(error) })
        return false
      } finally {
        set({ isFinalizing: false })
      }
    },

    end() {
      const wasBusy = isBusy(get())
      turn++
      if (wasBusy) void codeScan().cancel()
    },
  }
  for (const review of reviews) {
    const { status, resolution, preview, draft, error } = routeOf(get(), review)
    // The application has ended before it could say what this edit would do.
    if (status === 'proposed' && !resolution?.outcome && !preview && !error) run.edit(review, draft)
  }
  return run
}
