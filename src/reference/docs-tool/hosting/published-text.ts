import { timedWorker } from '../../../platform/timed-worker'

/** A document as YAML for everybody's eyes; fails with what the parser says. */
export const publishedText = timedWorker<string, string>(
  () =>
    new Worker(new URL('./published-text.worker.ts', import.meta.url), {
      type: 'module',
      name: 'published-text',
    }),
  60_000,
)
