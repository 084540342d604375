import { useEffect, useMemo, useRef, useState } from 'react'
import { timedWorker } from '../../../platform/timed-worker'
import {
  type PreviewAnswer,
  type PreviewJob,
  type PreviewSource,
  previewReader,
} from '../../../request/model/preview/preview-reader'
import type { PreviewQuestion } from '../../../request/model/preview/preview-tree'
import type { ReadingPlace } from '../reading-place'
import { shortBody } from '../use-indented'

const run = timedWorker<PreviewJob, PreviewAnswer>(
  () => new Worker(new URL('./preview.worker.ts', import.meta.url), { type: 'module', name: 'preview' }),
  20_000,
)

/** What the worker has read last. */
let known: PreviewSource | undefined

async function askWorker(source: PreviewSource, job: Omit<PreviewJob, 'source'>, signal?: AbortSignal) {
  try {
    return await run(() => {
      const isKnown = known === source
      known = source
      return isKnown ? job : { ...job, source }
    }, signal)
  } catch (error) {
    // A worker that took too long is gone, with all that it knew.
    if (!signal?.aborted) known = undefined
    throw error
  }
}

/** Asks about the text in view; what comes back is shown, unless something newer is. */
export type AskPreview = (question: PreviewQuestion) => Promise<PreviewAnswer | undefined>

interface Shown {
  source: PreviewSource
  answer: PreviewAnswer | null
}

/**
 * What a text holds, as far as somebody looks at it: undefined while it is read, null when that took too long.
 *
 * @param source keep the object while it means the same text
 * @param first what to ask of a new text
 */
export function usePreview(source: PreviewSource, place: ReadingPlace, first: PreviewQuestion) {
  const isShort = source.text.length <= shortBody
  const { read, atOnce } = useMemo(() => {
    if (!isShort) return {}
    const read = previewReader()
    return { read, atOnce: read({ source, folds: place.folds, question: first }) }
  }, [source])
  const [shown, setShown] = useState<Shown>()
  const pending = useRef<Record<string, AbortController>>({})
  /** Whoever scrolls or types on wants no answer to what came before. What they open or copy counts. */
  const replacing = ({ step, copy }: PreviewQuestion): AbortController => {
    const controller = new AbortController()
    const kind = copy ? undefined : !step ? 'look' : 'match' in step ? 'search' : undefined
    if (!kind) return controller
    pending.current[kind]?.abort()
    pending.current[kind] = controller
    return controller
  }

  const show = (answer: PreviewAnswer | null) => {
    if (answer?.view) place.folds = answer.view.folds
    setShown({ source, answer })
  }
  const ask: AskPreview = async (question) => {
    const job = { folds: place.folds, question }
    if (read) {
      const answer = read(job)
      show(answer)
      return answer
    }
    const { signal } = replacing(question)
    const answer = await askWorker(source, job, signal).catch(() => undefined)
    if (answer && !signal.aborted) show(answer)
    return answer
  }
  useEffect(() => {
    if (isShort) return
    const wanted = new AbortController()
    const end = (answer: PreviewAnswer | null) => !wanted.signal.aborted && show(answer)
    askWorker(source, { folds: place.folds, question: first }, wanted.signal).then(end, () => end(null))
    return () => wanted.abort()
  }, [source])

  const answer = shown?.source === source ? shown.answer : atOnce
  return { answer, ask }
}
