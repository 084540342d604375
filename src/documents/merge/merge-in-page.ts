import { textBlob } from '../../base/text-blob'
import { timedWorker } from '../../platform/timed-worker'
import { type MergeEdits, type MergeJob, mergeEdits } from './merge-edits'

/** Longer texts are merged in a worker. */
const longText = 49_152

const run = timedWorker<Record<keyof MergeJob, Blob>, MergeEdits>(
  () => new Worker(new URL('./merge.worker.ts', import.meta.url), { type: 'module', name: 'merge' }),
  60_000,
)

/** Short texts at once, so that nobody sees what is going to change. Fails where a merge takes too long. */
export function mergeInPage(job: MergeJob): MergeEdits | Promise<MergeEdits> {
  const { base, own, disk } = job
  if (Math.max(base.length, own.length, disk.length) < longText) return mergeEdits(job)
  return Promise.all([base, own, disk].map((text) => textBlob(text))).then(([was, mine, theirs]) =>
    run({ base: was!, own: mine!, disk: theirs! }),
  )
}
