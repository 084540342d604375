import type { AiChatClient } from '../../ai/model/chat-client'
import { sha256Hex } from '../../base/sha256'
import type { ReviewFinding } from '../model/findings'
import { InvalidReview, type ReadFinding, readFindings } from '../model/read-findings'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { buildReviewContext, type ReviewBatch } from '../model/review-context'
import { reviewRules } from '../model/review-rules'
import { promptVersion } from '../progress/review-language'
import { reviewFailure } from './review-failure'
import { withReviewRetry } from './with-review-retry'

/** What was found in exactly this context. After a small edit only the batches around it are asked for again. */
const reviewCache = new Map<string, Omit<ReviewFinding, 'revision'>[]>()
const mostCached = 100
const patienceMs = 300_000

interface ReviewBatchOptions {
  client: AiChatClient
  /** The code of the language in which findings are written. */
  language: string
  signal: AbortSignal
  /** Gets the time of the next try, in milliseconds since 1970. */
  onRetryAt?: (time: number) => void
}

/** Lets a model judge one batch of changed lines. Its answer is taken as a whole, or refused. */
export async function reviewBatch(
  snapshot: ProjectSnapshot,
  workspace: ReviewWorkspace,
  batch: ReviewBatch,
  { client, language, signal, onRetryAt }: ReviewBatchOptions,
): Promise<ReviewFinding[]> {
  const context = JSON.stringify(buildReviewContext(snapshot, workspace, batch))
  const key = await sha256Hex(
    JSON.stringify([promptVersion, snapshot.root, client.config.model, language, context]),
  )
  let found = reviewCache.get(key)
  if (!found) {
    let hint: string | undefined
    const ask = async () => {
      const { content, finishReason } = await client.requestContent(
        [
          { role: 'system', content: reviewRules(language, hint) },
          { role: 'user', content: context },
        ],
        signal,
        patienceMs,
      )
      try {
        if (finishReason === 'length') throw new InvalidReview('It was cut off. Be brief.')
        return readFindings(content, workspace, batch)
      } catch (error) {
        if (error instanceof InvalidReview) hint = error.hint
        throw error
      }
    }
    const read = await withReviewRetry(ask, signal, onRetryAt).catch((error) => {
      throw reviewFailure(error)
    })
    found = await Promise.all(read.map(withId))
    reviewCache.set(key, found)
    for (const oldest of [...reviewCache.keys()].slice(0, -mostCached)) reviewCache.delete(oldest)
  }
  const byId = new Map(found.map((finding) => [finding.id, { ...finding, revision: workspace.revision }]))
  return [...byId.values()]
}

export async function withId(finding: ReadFinding): Promise<Omit<ReviewFinding, 'revision'>> {
  const { path, side, line, title } = finding
  return { ...finding, id: (await sha256Hex(JSON.stringify([path, side, line, title]))).slice(0, 12) }
}
