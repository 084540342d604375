import type { Host } from '../host'
import { WorkingPage } from './working-page'

/** What the user has made, for the one page that works with it. */
export function serveRecords(host: Host): void {
  const workingPage = new WorkingPage()
  host.handle('records:work-here', ({ patienceMs }, caller) => workingPage.grant(caller, patienceMs))
  host.handle('records:take-over', (_, caller) => workingPage.takeOver(caller))
}
