import { isRecord, isText } from '../../base/record'
import type { ReviewFinding } from '../model/findings'
import { isLineMarks, type LineMarks } from '../model/line-marks'

const statuses = ['pending', 'running', 'done', 'failed'] as const

/** How far the review of one changed file is. */
export interface FileReviewState {
  status: (typeof statuses)[number]
  /** Of the batches that hold lines of it. */
  completed: number
  total: number
  /** The lines that a model has seen. */
  judged: LineMarks
  findings: ReviewFinding[]
  /** Why it failed last. */
  error?: string
  /** The HTTP status of that failure. */
  errorStatus?: number
  /** When the model is asked again, in milliseconds since 1970. */
  retryAt?: number
}

const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0

/** Whether the browser has kept it whole. */
export const isFileReviewState = (state: unknown): boolean =>
  isRecord(state) &&
  (statuses as readonly unknown[]).includes(state.status) &&
  isCount(state.completed) &&
  isCount(state.total) &&
  state.completed <= state.total &&
  isLineMarks(state.judged) &&
  Array.isArray(state.findings) &&
  state.findings.every((finding) => isRecord(finding) && isText(finding.id) && isText(finding.path))
