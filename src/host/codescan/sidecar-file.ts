import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { ScanSidecar } from '../../codescan/model/records'
import { readIfThere } from '../read-if-there'
import { writeWhole } from '../write-whole'

const folderIn = (root: string) => join(root, '.korrindal')
const fileIn = (root: string) => join(folderIn(root), 'discovery.json')

/** What an earlier scan has left in its folder; null for none that can be used. */
export async function readSidecar(root: string): Promise<ScanSidecar | null> {
  const stored = tryJson((await readIfThere(fileIn(root)).catch(() => null)) ?? '')
  return isSidecar(stored) && (stored.earlier === undefined || isSidecar(stored.earlier)) ? stored : null
}

const isSidecar = (value: unknown): value is ScanSidecar =>
  isRecord(value) && Array.isArray(value.routes) && value.routes.every(isRoute)
const isRoute = (one: unknown) =>
  isRecord(one) && [one.key, one.fingerprint, one.method, one.path].every((part) => typeof part === 'string')

/** It belongs to the project, and whoever works on that may read it. */
export async function writeSidecar(root: string, sidecar: ScanSidecar): Promise<void> {
  await mkdir(folderIn(root), { recursive: true })
  await writeWhole(fileIn(root), `${JSON.stringify(sidecar, null, 2)}\n`, { mode: 0o644 })
}
