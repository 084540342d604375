import type { ReviewFinding } from '../model/findings'
import type { LineMarks } from '../model/line-marks'

/** How far the review of one changed file is. */
export interface FileReviewState {
  status: 'pending' | 'running' | 'done' | 'failed'
  /** Of the batches that hold lines of it. */
  completed: number
  total: number
  /** The lines that a model has seen. */
  judged: LineMarks
  findings: ReviewFinding[]
  /** Marked as wrong or put away, at lines that have changed since: a model may find them again. */
  closed?: ReviewFinding[]
  /** Why it failed last. */
  error?: string
  /** The HTTP status of that failure. */
  errorStatus?: number
  /** When the model is asked again, in milliseconds since 1970. */
  retryAt?: number
}

/** A state of a file, as far as its review had come. */
export interface KeptReview extends FileReviewState {
  /** Another prompt judges anew. */
  prompt: string
  /** In which the findings are written. */
  language: string
}

/** Of one file. Edits that were taken back find their findings there. */
export const mostStates = 6
