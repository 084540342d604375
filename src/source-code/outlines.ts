/*
 * Reads the outlines of the asked files. A Program over the whole project, or over just these
 * files where none is given, lets ImportPaths tell where imports lead; its settings are filled in
 * before that. Each outline is then cut down to references that can be followed.
 */
import { join } from 'node:path'
import { ImportPaths } from './import-paths'
import { languageOf } from './languages/languages'
import type { Outline } from './outline'
import { Program } from './program/program'
import { prepareFor, readOutline } from './read-source'
import { isSettingsFile } from './settings-files'
import type { SourceTasks } from './tasks'
import { textOfFile } from './text-of-file'

export async function readOutlines({
  root,
  paths,
  project,
}: SourceTasks['outlines']['ask']): Promise<Record<string, Outline>> {
  const read = (path: string) => {
    try {
      return textOfFile(join(root, path))
    } catch {
      return undefined // gone while others were read
    }
  }
  const program = new Program(project ?? paths, read)
  for (const path of program.paths) if (isSettingsFile(path)) program.settings.set(path, read(path) ?? '')
  const links = new ImportPaths(program)

  await prepareFor(paths)
  const outlines: Record<string, Outline> = {}
  for (const path of paths) {
    // An empty file is still read, as only undefined is passed over; a file that has gone gets no
    // entry.
    const text = languageOf(path) && read(path)
    const outline = text === undefined ? undefined : readOutline(path, text, (one) => links.of(one, path))
    if (outline) outlines[path] = followable(outline)
  }
  return outlines
}

/** Only names that lead somewhere: a large project has millions of others. */
function followable(outline: Outline): Outline {
  const known = new Set([
    ...outline.symbols.map(({ name }) => name),
    ...outline.bindings.map(({ local }) => local),
  ])
  // `users.find` stays if `users` is defined or imported here, as the part before the dot is
  // enough.
  const references = outline.references.filter(
    ({ name }) => known.has(name) || known.has(name.split('.', 1)[0]!),
  )
  return { ...outline, references }
}
