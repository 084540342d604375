import type { CodeState } from './code-state'
import type { KnownFile } from './known-file'
import type { Repository } from './repository'

/** A folder whose files have been read. */
interface ReadFolder {
  readonly files: ReadonlyMap<string, KnownFile>
  readonly repository: Repository | undefined
  text(path: string): Promise<string | undefined>
}

/** The files on the disk, by the hashes of their bytes. */
export const stateByHash = (project: ReadFolder): CodeState => ({
  ...stateOf(project, ({ hash }) => hash),
  blobs: new Map([...project.files].flatMap(([path, { blob }]) => (blob ? [[path, blob]] : []))),
})

/** The same as git sees them: by its own names, and with its own line ends where it would turn them into those. */
export async function stateForGit(project: ReadFolder, commit: CodeState): Promise<CodeState> {
  const { files } = project
  const repository = project.repository!
  const differing = [...files].filter(
    ([path, { blob, cleanBlob }]) => cleanBlob && blob !== commit.ids.get(path),
  )
  const converted = await repository.withOwnLineEnds(differing.map(([path]) => path))
  const state = stateOf(project, ({ blob, cleanBlob, hash }, path) =>
    converted.has(path) && cleanBlob === commit.ids.get(path) ? cleanBlob! : (blob ?? hash),
  )
  return {
    ...state,
    read: async (paths) => {
      const texts = await state.read(paths)
      // Git leaves the line ends alone where it has taken them in before.
      const committed = await commit.read(paths.filter((path) => converted.has(path) && commit.ids.has(path)))
      for (const [path, text] of texts) {
        if (converted.has(path) && !committed.get(path)?.includes('\r\n')) {
          texts.set(path, text.replaceAll('\r\n', '\n'))
        }
      }
      return texts
    },
  }
}

/** More would only wait in line. */
const readAtOnce = 64

const stateOf = (project: ReadFolder, idOf: (file: KnownFile, path: string) => string): CodeState => ({
  ids: new Map([...project.files].map(([path, file]) => [path, idOf(file, path)])),
  modes: new Map([...project.files].map(([path, { mode }]) => [path, mode])),
  read: async (paths) => {
    const texts = new Map<string, string>()
    for (let at = 0; at < paths.length; at += readAtOnce) {
      const some = paths.slice(at, at + readAtOnce)
      const found = await Promise.all(some.map((path) => project.text(path)))
      for (const [index, text] of found.entries()) if (text !== undefined) texts.set(some[index]!, text)
    }
    return texts
  },
})
