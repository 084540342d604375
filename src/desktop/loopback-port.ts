import type { Server } from 'node:http'
import { type AddressInfo, createServer, type Server as SocketServer } from 'node:net'
import { join } from 'node:path'
import { readIfThere } from '../host/read-if-there'
import { writeWhole } from '../host/write-whole'

const usualPorts = Array.from({ length: 20 }, (_, index) => 4617 + index)

export const portOf = (server: SocketServer) => (server.address() as AddressInfo).port

/**
 * Where a browser tab may find the page. A browser keeps what a page stores by its port, so on another one all unsaved
 * work would seem lost: a data folder stays with the first port that it got.
 */
export async function portsOf(folder: string): Promise<number[]> {
  if (process.env.KORRINDAL_PORT) return [Number(process.env.KORRINDAL_PORT)]
  const kept = Number(await readIfThere(join(folder, portFile)))
  return kept ? [kept] : usualPorts
}

export async function keepPort(folder: string, port: number): Promise<void> {
  if (!process.env.KORRINDAL_PORT) await writeWhole(join(folder, portFile), `${port}\n`)
}

const portFile = 'port'

/**
 * Listens on the first port that is free on both loopback addresses: browsers try either for our name, and whoever had
 * the other one would get our pages' visits. Answers the function that ends it.
 */
export async function listenOnFirst(server: Server, ports: number[]): Promise<() => void> {
  for (const port of ports) {
    const twin = createServer((socket) => server.emit('connection', socket))
    try {
      await listen(server, port, '127.0.0.1')
      await listen(twin, portOf(server), '::1').catch((error: NodeJS.ErrnoException) => {
        // A machine without that address has nobody on it.
        if (error.code === 'EADDRINUSE') throw error
      })
      return () => void twin.close()
    } catch (error) {
      server.close()
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
  }
  throw new Error(
    `Another program uses port ${ports.join(', ')}, under which your browser keeps your unsaved work. End that program, or choose another port with KORRINDAL_PORT.`,
  )
}

const listen = (server: SocketServer, port: number, host: string) =>
  new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, host, () => {
      server.off('error', reject)
      resolve()
    })
  })
