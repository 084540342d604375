import { errorText } from '../../base/error-text'
import type { ReviewFinding } from '../model/findings'
import { changedLines, isMarked, type LineMarks, withMarks } from '../model/line-marks'
import type { FileChange, ReviewWorkspace } from '../model/records'
import { changeOf, linesOfTarget, type ReviewBatch } from '../model/review-context'
import { asKnown } from '../progress/as-known'
import { joined, judgementNow } from '../progress/carried-over'
import type { FileReviewState } from '../progress/file-review-state'
import { reviewStateOf, useReviewProgressStore } from '../progress/progress-store'
import { statusOf } from './review-failure'

/** Writes down how each file of the active review stands. */
export class ProgressWriter {
  readonly #failures = new Map<string, Partial<FileReviewState>>()

  /** @param isActive whether that review is still on view */
  constructor(private readonly isActive: () => boolean) {}

  /** Says of each file how much is still to be judged. */
  plan({ changes }: ReviewWorkspace): void {
    const byPath = new Map(changes.map((change) => [change.path, change]))
    this.#update([...byPath.keys()], ({ completed, judged }, path) => {
      const change = byPath.get(path)!
      const more = left(change, judged)
      // An empty file has no lines that could be judged.
      const done = more === 0 && {
        status: 'done' as const,
        judged: judged || withMarks('', change, []),
        ...noFailure,
      }
      return { total: completed + more, ...done }
    })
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
        judged: withMarks('', then, own.flatMap(linesOfTarget)),
        findings: findings.filter((finding) => finding.path === path),
      }
      const { judged, findings: answered } = then === change ? found : judgementNow(change, found)
      const closed = state.closed ?? []
      const answer = { judged, ...asKnown(answered, [...state.findings, ...closed]) }
      const isOther = (finding: ReviewFinding) => answer.others.includes(finding)
      // Meanwhile an edit may have brought the mark of a like line here: what was asked for counts all the same.
      const known = {
        judged: withMarks(state.judged, change, answer.findings, false),
        findings: state.findings.filter(isOther),
      }
      const all = joined(change, known, answer)
      const [completed, more] = [state.completed + 1, left(change, all.judged)]
      return {
        ...all,
        ...(state.closed && { closed: closed.filter(isOther) }),
        completed,
        total: completed + more,
        retryAt: undefined,
        ...(more === 0 ? { status: 'done', ...noFailure } : this.#open(path)),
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
    const changed = paths.map((path) => {
      const state = reviewStateOf(path) ?? fresh
      return [path, { ...state, ...change(state, path) }]
    })
    useReviewProgressStore.getState().update(Object.fromEntries(changed))
  }
}

/** About as many lines have room in one batch. */
const linesPerBatch = 300

/** How many batches a file still needs. */
function left(change: FileChange, judged: LineMarks): number {
  const open = Array.from(changedLines(change)).filter(
    ({ side, line }) => !isMarked(judged, change, side, line),
  )
  return Math.ceil(open.length / linesPerBatch)
}

const fresh: FileReviewState = { status: 'pending', completed: 0, total: 0, judged: '', findings: [] }

type Change = (state: FileReviewState, path: string) => Partial<FileReviewState>

const noFailure = { error: undefined, errorStatus: undefined, retryAt: undefined }

const pathsOf = (batch: ReviewBatch): string[] => [...new Set(batch.map(({ path }) => path))]
