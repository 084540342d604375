import { errorText } from '../../base/error-text'
import type { ReviewFinding } from '../model/findings'
import { type JudgedLines, nameOfTarget } from '../model/judged-lines'
import type { ReviewWorkspace } from '../model/records'
import { changeOf, type ReviewBatch } from '../model/review-context'
import type { FileReviewState } from '../progress/file-review-state'
import { useReviewProgressStore } from '../progress/progress-store'
import { statusOf } from './review-failure'

/** Writes down how each file of the active review stands; nothing any more once another one is active. */
export class ProgressWriter {
  readonly #key = useReviewProgressStore.getState().key
  readonly #failures = new Map<string, Partial<FileReviewState>>()

  /** @param batches that are still to be judged */
  constructor(
    private readonly workspace: ReviewWorkspace,
    batches: readonly ReviewBatch[],
  ) {
    const left = new Map<string, number>()
    for (const path of batches.flatMap(pathsOf)) left.set(path, (left.get(path) ?? 0) + 1)
    const paths = workspace.changes.map(({ path }) => path)
    this.#update(paths, ({ completed }, path) => ({
      total: completed + (left.get(path) ?? 0),
      // An empty file has no lines that could be judged.
      ...(!left.has(path) && { status: 'done', ...noFailure }),
    }))
  }

  begin(batch: ReviewBatch): void {
    this.#update(pathsOf(batch), () => ({ status: 'running', ...noFailure }))
  }

  wait(batch: ReviewBatch, retryAt: number): void {
    this.#update(pathsOf(batch), () => ({ retryAt }))
  }

  complete(batch: ReviewBatch, findings: readonly ReviewFinding[]): void {
    this.#update(pathsOf(batch), (state, path) => {
      const completed = state.completed + 1
      const known = new Set(state.findings.map(({ id }) => id))
      const own = findings.filter((finding) => finding.path === path && !known.has(finding.id))
      return {
        ...{ completed, findings: [...state.findings, ...own], retryAt: undefined },
        judged: { ...state.judged, ...this.#judged(batch, path) },
        ...(completed === state.total ? { status: 'done', ...noFailure } : this.#open(path)),
      }
    })
  }

  #judged(batch: ReviewBatch, path: string): JudgedLines {
    const change = changeOf(this.workspace, path)!
    const own = batch.filter((target) => target.path === path)
    return Object.fromEntries(own.map((target) => [nameOfTarget(change, target), target.from]))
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

  #update(paths: readonly string[], change: Change): void {
    const { key, files, update } = useReviewProgressStore.getState()
    if (key !== this.#key) return
    const changed = paths.map((path) => {
      const state = files[path] ?? fresh
      return [path, { ...state, ...change(state, path) }]
    })
    update(Object.fromEntries(changed))
  }
}

const fresh: FileReviewState = { status: 'pending', completed: 0, total: 0, judged: {}, findings: [] }

type Change = (state: FileReviewState, path: string) => Partial<FileReviewState>

const noFailure = { error: undefined, errorStatus: undefined, retryAt: undefined }

const pathsOf = (batch: ReviewBatch): string[] => [...new Set(batch.map(({ path }) => path))]
