import { errorText } from '../../base/error-text'
import type { ReviewFinding } from '../model/findings'
import type { ReviewWorkspace } from '../model/records'
import type { ReviewBatch } from '../model/review-context'
import { type FileReviewState, useReviewProgressStore } from '../progress/progress-store'
import { statusOf } from './review-failure'

/** Writes down how each file of the active review stands; nothing any more once another one is active. */
export class ProgressWriter {
  readonly #key = useReviewProgressStore.getState().key
  /** How many batches hold lines of a file. */
  readonly #totals = new Map<string, number>()
  readonly #failures = new Map<string, Partial<FileReviewState>>()

  constructor({ changes }: ReviewWorkspace, batches: readonly ReviewBatch[]) {
    for (const path of batches.flatMap(pathsOf)) this.#totals.set(path, (this.#totals.get(path) ?? 0) + 1)
    const paths = changes.map(({ path }) => path)
    // An empty file has no lines that could be judged.
    this.#update(paths, ({ total }) => (total === 0 ? { status: 'done' } : {}))
  }

  begin(batch: ReviewBatch): void {
    this.#update(pathsOf(batch), () => ({ status: 'running', ...noFailure }))
  }

  wait(batch: ReviewBatch, retryAt: number): void {
    this.#update(pathsOf(batch), () => ({ retryAt }))
  }

  complete(index: number, batch: ReviewBatch, findings: readonly ReviewFinding[]): void {
    if (!this.#isActive) return
    const states = this.#changed(pathsOf(batch), (state, path) => {
      const completed = state.completed + 1
      const known = new Set(state.findings.map(({ id }) => id))
      const own = findings.filter((finding) => finding.path === path && !known.has(finding.id))
      return {
        ...{ completed, findings: [...state.findings, ...own], retryAt: undefined },
        ...(completed === state.total ? { status: 'done', ...noFailure } : this.#open(path)),
      }
    })
    useReviewProgressStore.getState().markBatch(index, states)
  }

  fail(batch: ReviewBatch, error: unknown): void {
    const failure = { status: 'failed', error: errorText(error), errorStatus: statusOf(error) } as const
    for (const path of pathsOf(batch)) this.#failures.set(path, failure)
    this.#update(pathsOf(batch), () => ({ ...failure, retryAt: undefined }))
  }

  /** Somebody has stopped the review: that is no failure. */
  pause(batch: ReviewBatch): void {
    this.#update(pathsOf(batch), (_, path) => ({ ...this.#open(path), retryAt: undefined }))
  }

  /** A file with lines that are still to be judged. Another batch of it may have failed before. */
  #open = (path: string): Partial<FileReviewState> => this.#failures.get(path) ?? { status: 'pending' }

  get #isActive(): boolean {
    return useReviewProgressStore.getState().key === this.#key
  }

  #update(paths: readonly string[], change: Change): void {
    if (this.#isActive) useReviewProgressStore.getState().update(this.#changed(paths, change))
  }

  #changed(paths: readonly string[], change: Change): Record<string, FileReviewState> {
    const { files } = useReviewProgressStore.getState()
    return Object.fromEntries(
      paths.map((path) => {
        const fresh: FileReviewState = {
          ...{ status: 'pending', completed: 0, total: this.#totals.get(path) ?? 0, findings: [] },
        }
        const state = files[path] ?? fresh
        return [path, { ...state, ...change(state, path) }]
      }),
    )
  }
}

type Change = (state: FileReviewState, path: string) => Partial<FileReviewState>

const noFailure = { error: undefined, errorStatus: undefined, retryAt: undefined }

const pathsOf = (batch: ReviewBatch): string[] => [...new Set(batch.map(({ path }) => path))]
