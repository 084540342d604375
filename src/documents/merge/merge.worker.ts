import { answerJobs } from '../../platform/timed-worker'
import { mergeEdits } from './merge-edits'

const textOf = async (blob: Blob) =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(await blob.arrayBuffer())

answerJobs(async ({ base, own, disk }: Record<'base' | 'own' | 'disk', Blob>) =>
  mergeEdits({ base: await textOf(base), own: await textOf(own), disk: await textOf(disk) }),
)
