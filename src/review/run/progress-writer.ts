import { errorText } from '../../base/error-text'
import type { ReviewFinding } from '../model/findings'
import { withMarks } from '../model/line-marks'
import type { ReviewWorkspace } from '../model/records'
import { changeOf, type ReviewBatch, type ReviewTarget } from '../model/review-context'
import { joined, judgementNow } from '../progress/carried-over'
import type { FileReviewState } from '../progress/file-review-state'
import { useReviewProgressStore } from '../progress/progress-store'
import { statusOf } from './review-failure'

/** Writes down how each file of the active review stands. */
export class ProgressWriter {
  readonly #failures = new Map<string, Partial<FileReviewState>>()

  /** @param isActive whether that review is still on view */
  constructor(private readonly isActive: () => boolean) {}

  /**
   * @param batches that are still to be judged
   * @param workspace as it is now: somebody may go on writing while a batch is judged
   */
  plan(batches: readonly ReviewBatch[], workspace: ReviewWorkspace): void {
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

  /**
   * @param asked the workspace that the model has seen
   * @param now the workspace on view
   */
  complete(
    batch: ReviewBatch,
    findings: readonly ReviewFinding[],
    asked: ReviewWorkspace,
    now: ReviewWorkspace,
  ): void {
    this.#update(pathsOf(batch), (state, path) => {
      const [then, change] = [changeOf(asked, path)!, changeOf(now, path)]
      if (!change) return {}
      const own = batch.filter((target) => target.path === path)
      const found = {
        judged: withMarks('', then, own.flatMap(linesOf)),
        findings: findings.filter((finding) => finding.path === path),
      }
      const completed = state.completed + 1
      const total = Math.max(completed, state.total)
      return {
        ...joined(change, state, then === change ? found : judgementNow(change, now.revision, found)),
        ...{ completed, total, retryAt: undefined },
        ...(completed === total ? { status: 'done', ...noFailure } : this.#open(path)),
      }
    })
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
    if (!this.isActive()) return
    const { files, update } = useReviewProgressStore.getState()
    const changed = paths.map((path) => {
      const state = files[path] ?? fresh
      return [path, { ...state, ...change(state, path) }]
    })
    update(Object.fromEntries(changed))
  }
}

const linesOf = ({ side, from, to }: ReviewTarget) =>
  Array.from({ length: to - from + 1 }, (_, index) => ({ side, line: from + index }))

const fresh: FileReviewState = { status: 'pending', completed: 0, total: 0, judged: '', findings: [] }

type Change = (state: FileReviewState, path: string) => Partial<FileReviewState>

const noFailure = { error: undefined, errorStatus: undefined, retryAt: undefined }

const pathsOf = (batch: ReviewBatch): string[] => [...new Set(batch.map(({ path }) => path))]
