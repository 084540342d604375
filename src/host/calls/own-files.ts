import { existsSync, rmSync } from 'node:fs'
import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isRecord } from '../../base/record'
import { isSampleFile, sampleBytes, sampleFileName } from '../../openapi/example-value/sample-files'
import { OwnFile } from '../../request/model/sending/operation-call'

/** By their names. Each is written once, as another request may just be reading it; and goes when the program ends. */
const written = new Map<string, Promise<string>>()

async function write(mediaType: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'korrindal-file-'))
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, sampleFileName(mediaType))
  await writeFile(path, sampleBytes(mediaType))
  return path
}

/** The engine reads files by their paths. */
async function pathOf(mediaType: string): Promise<string> {
  const name = sampleFileName(mediaType)
  const known = written.get(name)
  // Systems clean such folders up after some days.
  if (known && existsSync(await known)) return known
  const path = write(mediaType)
  written.set(name, path)
  path.catch(() => written.delete(name))
  return path
}

/** A body whose stand-ins for files have become files. */
export async function withOwnFiles(body: unknown): Promise<unknown> {
  if (Array.isArray(body)) return Promise.all(body.map(withOwnFiles))
  if (!isRecord(body)) return body
  if (isSampleFile(body)) {
    const mediaType = String(body.contentType ?? 'application/octet-stream')
    return new OwnFile(await pathOf(mediaType), mediaType)
  }
  const members = Object.entries(body).map(async ([name, value]) => [name, await withOwnFiles(value)])
  return Object.fromEntries(await Promise.all(members))
}
