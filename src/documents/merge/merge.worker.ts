/*
 * Turns the three blobs of each job back into text and answers with the edits of `mergeEdits`.
 */
import { textInBlob } from '../../base/text-blob'
import { answerJobs } from '../../platform/timed-worker'
import { mergeEdits } from './merge-edits'

answerJobs(async ({ base, own, disk }: Record<'base' | 'own' | 'disk', Blob>) =>
  mergeEdits({ base: await textInBlob(base), own: await textInBlob(own), disk: await textInBlob(disk) }),
)
