import { join } from 'node:path'
import { parseHostedDocumentLink } from '../../bridge/cloud/hosted-document-link'
import { answering } from '../answering'
import { cloudOrigin } from '../cloud-origin'
import type { Caller, Host } from '../host'
import { publishInBrowser } from './publish-in-browser'

const patienceMs = 600_000

/**
 * Publishes documentation in Cloud.
 *
 * @param script of the page in the system's browser; it lies beside the built host
 */
export function serveCloudHosting(
  host: Host,
  script = join(import.meta.dirname, '../cloud-hosting/opener.js'),
): void {
  const runs = new Map<Caller, AbortController>()
  const stop = (caller: Caller) => runs.get(caller)?.abort(new Error('Canceled'))

  host.handle('cloud-hosting:start', (request, caller) =>
    answering(async () => {
      const origin = cloudOrigin()
      if (!origin) throw new Error('No Cloud is set up for publishing.')
      stop(caller)
      const run = new AbortController()
      runs.set(caller, run)
      const late = new Error('Cloud hosting did not respond. Please retry.')
      const timer = setTimeout(() => run.abort(late), patienceMs)
      try {
        const stopped = AbortSignal.any([run.signal, caller.gone])
        const answer = await publishInBrowser(
          { cloudOrigin: origin, request },
          { shell: host.shell, script, stopped },
        )
        if ('error' in answer) throw new Error(answer.error)
        return { link: parseHostedDocumentLink(answer.link) }
      } finally {
        clearTimeout(timer)
        if (runs.get(caller) === run) runs.delete(caller)
      }
    }),
  )
  host.handle('cloud-hosting:cancel', (_, caller) => stop(caller))
}
