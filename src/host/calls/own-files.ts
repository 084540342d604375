import { mkdtempSync, rmSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isRecord } from '../../base/record'
import { isSampleFile, sampleBytes, sampleFileName } from '../../openapi/example-value/sample-files'
import { OwnFile } from '../../request/model/sending/operation-call'

let folder: string | undefined

/** The engine reads files by their paths. They go when the program ends. */
function ownFolder(): string {
  if (folder) return folder
  const made = mkdtempSync(join(tmpdir(), 'korrindal-files-'))
  process.once('exit', () => rmSync(made, { recursive: true, force: true }))
  folder = made
  return made
}

/** A body whose stand-ins for files have become files. */
export async function withOwnFiles(body: unknown): Promise<unknown> {
  if (Array.isArray(body)) return Promise.all(body.map(withOwnFiles))
  if (!isRecord(body)) return body
  if (!isSampleFile(body)) {
    const members = Object.entries(body).map(async ([name, value]) => [name, await withOwnFiles(value)])
    return Object.fromEntries(await Promise.all(members))
  }
  const mediaType = String(body.contentType ?? 'application/octet-stream')
  const path = join(ownFolder(), sampleFileName(mediaType))
  await writeFile(path, sampleBytes(mediaType))
  return new OwnFile(path, mediaType)
}
