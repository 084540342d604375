import { createServer, type Socket } from 'node:net'
import { pipeline } from 'node:stream'
import { listenLocally } from '../../listen-locally'
import { isOwnUser } from '../../network/own-user'

/** A port of this machine that leads where `openLine` leads, for a client that opens its lines by itself. */
export async function openRelay(openLine: () => Promise<Socket>) {
  // At once: whoever asked hears why it fails.
  let first: Socket | undefined = await openLine()
  const server = createServer(async (caller) => {
    try {
      caller.on('error', () => caller.destroy())
      if (!(await isOwnUser(caller))) return caller.destroy()
      const line = first ?? (await openLine())
      first = undefined
      const ended = () => {}
      pipeline(caller, line, ended)
      pipeline(line, caller, ended)
    } catch {
      caller.destroy()
    }
  })
  const address = await listenLocally(server)
  return {
    host: new URL(address).host,
    /** Lines in use end with what is spoken on them. */
    close() {
      server.close()
      first?.destroy()
    },
  }
}
