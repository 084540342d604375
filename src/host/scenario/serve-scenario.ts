/*
 * Answers three channels that start a scenario run, swap its sign-ins and cancel it. They share
 * the map `running`, keyed by `jobId`, which holds a run's abort controller and its sign-in list.
 * A start fills the entry, picks a transport, passes the list and a stop signal to `runScenario`,
 * and broadcasts the events under the job's id. The other two channels reach a run through its
 * entry alone.
 */
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { answering } from '../answering'
import type { Host } from '../host'
import type { RequestEngine } from '../protocol/request-engine'
import type { Grant } from '../protocol/wish'
import { routed } from '../settings/stored-transport'

/** Runs scenarios for the windows. A run ends with the window that has started it. */
export function serveScenario(host: Host, engine: RequestEngine): void {
  const running = new Map<string, { cancelling: AbortController; signIns: (AuthConfig | null)[] }>()

  host.handle('scenario:run', async ({ jobId, home, signIns: given = [], ...order }, caller) => {
    const cancelling = new AbortController()
    // Each step looks at them when it begins.
    const signIns = [...given]
    // Entered before the first await, so a cancel or new sign-ins that arrive while the module
    // loads still reach this run.
    running.set(jobId, { cancelling, signIns })
    const stopped = AbortSignal.any([cancelling.signal, caller.gone])
    const grant: Grant = async (wish) =>
      'documentId' in wish
        ? host.askForCredentials(caller, wish)
        : (await host.ask(caller, {
            kind: 'confirm',
            title: 'hostQuestions.scriptHost.title',
            text: 'hostQuestions.scriptHost.text',
            accept: 'hostQuestions.scriptHost.accept',
            values: { host: wish.host, plan: order.scenario.name },
          })) !== null
    // Most starts never need it, and it brings every protocol along.
    const { runScenario } = await import('./run-scenario')
    const road = await routed({ engine, folder: host.folder, home, grant }, host.folder)
    try {
      return await answering(async () => ({
        report: await runScenario({ ...order, signIns }, road, stopped, (event) =>
          host.broadcast('scenario:event', { jobId, event }),
        ),
      }))
    } finally {
      // In `finally`, so a failed run leaves no entry behind either. A later cancel or sign-in for
      // this id finds nothing and still answers success.
      running.delete(jobId)
    }
  })

  host.handle('scenario:sign-in', ({ jobId, signIns }) => {
    // Changes the array in place, because the run holds this same array; a new one put into the
    // map would never reach its steps.
    running.get(jobId)?.signIns.splice(0, Infinity, ...signIns)
    return { success: true }
  })

  host.handle('scenario:cancel', ({ jobId }) => {
    for (const [id, { cancelling }] of running) if (jobId === undefined || id === jobId) cancelling.abort()
    return { success: true }
  })
}
