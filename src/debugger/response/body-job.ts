import type { PreviewFormat } from '../../request/model/preview/detect-format'
import { indentJson } from '../../request/model/preview/json-text'
import {
  type PreviewOptions,
  type PreviewResult,
  parsePreviewContent,
} from '../../request/model/preview/parse-preview'

/** What takes too long for the page when the text of a body is a long one. */
export type BodyJob =
  | { kind: 'indent'; text: string }
  | { kind: 'preview'; text: string; format?: PreviewFormat; options: PreviewOptions }

export interface BodyResults {
  indent: string
  preview: PreviewResult
}

export const doBodyJob = (job: BodyJob): BodyResults[BodyJob['kind']] =>
  job.kind === 'indent' ? indentJson(job.text) : parsePreviewContent(job.text, job.format, job.options)
