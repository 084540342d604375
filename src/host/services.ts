import { serveFolders } from './folders'
import type { Host } from './host'
import { serveWindow } from './window'

/** Every service of the host. A service registers the channels that it answers. */
export async function serveAll(host: Host): Promise<void> {
  serveWindow(host)
  serveFolders(host)
}
