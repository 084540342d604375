import { join } from 'node:path'
import type { Answer } from '../../bridge/answers'
import { type HostedDocumentLink, parseHostedDocumentLink } from '../../bridge/cloud/hosted-document-link'
import type { CloudHostingRequest, OpenHosting } from '../../bridge/services/cloud-hosting'
import { answering } from '../answering'
import { cloudOrigin } from '../cloud-origin'
import type { Caller, Host } from '../host'
import { publishInBrowser } from './publish-in-browser'

const patienceMs = 600_000

interface Run extends OpenHosting {
  canceled: AbortController
  answer: Promise<Answer<{ link?: HostedDocumentLink }>>
}

/**
 * Publishes documentation in Cloud. A run belongs to its document and outlives the page that began it: what has become
 * public somebody has to hear.
 *
 * @param script of the page in the system's browser; it lies beside the built host
 */
export function serveCloudHosting(
  host: Host,
  script = join(import.meta.dirname, '../cloud-hosting/opener.js'),
): void {
  const runs = new Map<string, Run>()

  function begin(documentId: string, request: CloudHostingRequest): Run {
    const { name, action } = request
    const canceled = new AbortController()
    const answer = answering(async () => {
      const origin = cloudOrigin()
      if (!origin) throw new Error('No Cloud is set up for publishing.')
      const late = new Error('Cloud hosting did not respond. Please retry.')
      const timer = setTimeout(() => canceled.abort(late), patienceMs)
      const task = { cloudOrigin: origin, request }
      try {
        const answer = await publishInBrowser(task, { shell: host.shell, script, canceled: canceled.signal })
        if ('error' in answer) throw new Error(answer.error)
        return { link: parseHostedDocumentLink(answer.link) }
      } finally {
        clearTimeout(timer)
      }
    })
    const run = { documentId, name, action, canceled, answer }
    runs.set(documentId, run)
    return run
  }

  async function answerOf(run: Run, caller: Caller): Promise<Awaited<Run['answer']>> {
    const answer = await run.answer
    // A page that has gone has not heard it: the next one will ask.
    if (!caller.gone.aborted && runs.get(run.documentId) === run) runs.delete(run.documentId)
    return answer
  }

  host.handle('cloud-hosting:start', ({ documentId, ...request }, caller) =>
    answerOf(runs.get(documentId) ?? begin(documentId, request), caller),
  )
  host.handle('cloud-hosting:join', async ({ documentId }, caller) => {
    const run = runs.get(documentId)
    return run ? answerOf(run, caller) : { success: false, error: 'Canceled' }
  })
  host.handle('cloud-hosting:list-open', () =>
    [...runs.values()].map(({ documentId, name, action }) => ({ documentId, name, action })),
  )
  host.handle('cloud-hosting:cancel', ({ documentId }) =>
    runs.get(documentId)?.canceled.abort(new Error('Canceled')),
  )
}
