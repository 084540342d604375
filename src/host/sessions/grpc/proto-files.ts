import { readFile, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { FileDescriptorProto } from '@bufbuild/protobuf/wkt'
import { readIfThere } from '../../read-if-there'
import type { Definitions } from './definitions'
import { fullName, isWellKnown } from './link-files'
import { parseProto } from './parse-proto'

const largestSource = 16 * 1024 * 1024

/** Definitions from .proto files. Of a whole folder only the files that define services are read, and their imports. */
export async function readProtoFiles(
  protoPaths: readonly string[],
  includeDirs: readonly string[],
): Promise<Definitions> {
  if (protoPaths.length === 0) throw new Error('Import .proto files, or use server reflection.')
  const notes = new Set<string>()
  const files = new Map<string, FileDescriptorProto>()
  const imports = new Map<FileDescriptorProto, FileDescriptorProto[]>()

  const read = async (path: string, source: string): Promise<FileDescriptorProto> => {
    const file = parseProto(basename(path), source)
    const imported: FileDescriptorProto[] = []
    files.set(path, file)
    imports.set(file, imported)
    for (const name of file.dependency) {
      if (isWellKnown(name)) continue
      const found = await findImport(name, path, includeDirs, files)
      if (found) imported.push(files.get(found.path) ?? (await read(found.path, found.source)))
      // Often it holds nothing but options that no call needs.
      else notes.add(`"${name}", imported by ${file.name}, was not found in the include folders.`)
    }
    return file
  }
  for (const given of protoPaths) {
    const path = resolve(given)
    await assertSource(path)
    const source = await readFile(path, 'utf8')
    const isPartOfMany = protoPaths.length > 1
    if (!files.has(path) && (!isPartOfMany || /^[^\S\n]*service\s/m.test(source))) await read(path, source)
  }

  const services = new Map<string, FileDescriptorProto>()
  for (const file of files.values()) {
    for (const { name } of file.service) services.set(fullName(file.package, name), file)
  }
  return {
    services: [...services.keys()],
    notes: [...notes],
    async filesOf(service) {
      const file = services.get(service)
      const needed = new Set(file && [file])
      // A set that grows on the way is walked to its end.
      for (const next of needed) for (const imported of imports.get(next) ?? []) needed.add(imported)
      return [...needed]
    },
  }
}

/** Paths may stem from somebody else's document, and lead to a device that has no end. */
async function assertSource(path: string): Promise<void> {
  const found = await stat(path).catch(() => undefined)
  if (found && (!found.isFile() || found.size > largestSource))
    throw new Error(`${basename(path)} is not a valid Protobuf definition.`)
}

/** In the include folders, else beside the importing file or in a folder above it. */
async function findImport(
  name: string,
  importer: string,
  includeDirs: readonly string[],
  known: ReadonlyMap<string, unknown>,
): Promise<{ path: string; source: string } | undefined> {
  const above: string[] = []
  for (let folder = dirname(importer); above.at(-1) !== folder; folder = dirname(folder)) above.push(folder)
  for (const folder of [...includeDirs, ...above]) {
    const path = resolve(join(folder, name))
    await assertSource(path)
    const source = known.has(path) ? '' : await readIfThere(path)
    if (source !== null) return { path, source }
  }
  return undefined
}
