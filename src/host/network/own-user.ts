import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

/**
 * Whether whoever calls a server of ours on this machine may be our own user. An address that a browser was started with
 * stands in the list of processes, where everybody reads it. Only Linux tells whose a connection is.
 */
export async function isOwnUser({ remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const tables = await Promise.all(
    ['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')),
  )
  const isTheirEnd = ([, local = '', remote = '']: string[]) =>
    Number.parseInt(local.split(':')[1]!, 16) === remotePort &&
    Number.parseInt(remote.split(':')[1]!, 16) === localPort
  const ends = tables
    .flatMap((table) => table.split('\n').slice(1))
    .map((line) => line.trim().split(/\s+/))
    .filter(isTheirEnd)
  const own = [0, process.getuid!()]
  return ends.every(([, , , , , , , user]) => own.includes(Number(user)))
}
