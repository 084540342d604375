/** What stands at a path, as git writes it: a file, one that can be run, a link, or another repository. */
export type FileMode = '100644' | '100755' | '120000' | '160000'

/** The code of a project at one time: which files there are, and their texts when they are asked for. */
export interface CodeState {
  /** What identifies each file's content by its path. A folder that is one line ends with a slash. */
  readonly ids: ReadonlyMap<string, string>
  /** As far as they are known. */
  readonly modes: ReadonlyMap<string, FileMode>
  /** What git calls the contents, as far as that is known. */
  readonly blobs?: ReadonlyMap<string, string>
  /** Texts only; files that hold something else are left out. */
  read(paths: readonly string[]): Promise<Map<string, string>>
}

export type FileList = Omit<CodeState, 'read'>

export const nothingYet: CodeState = { ids: new Map(), modes: new Map(), read: async () => new Map() }

/** The files of another state, some with other texts than they have in `state`, and some without any. */
export const stateWith = (
  state: CodeState,
  { ids, modes, blobs }: FileList,
  texts: ReadonlyMap<string, string | undefined>,
): CodeState => ({
  ids,
  modes,
  blobs,
  read: async (paths) => {
    const wanted = paths.filter((path) => ids.has(path))
    const others = await state.read(wanted.filter((path) => !texts.has(path)))
    return new Map(
      wanted.flatMap((path) => {
        const text = texts.has(path) ? texts.get(path) : others.get(path)
        return text === undefined ? [] : [[path, text] as const]
      }),
    )
  },
})

/** Of another repository only its commit belongs to this one. */
export const textOfCommit = (id: string): string => `Subproject commit ${id}\n`
