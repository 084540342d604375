/** The code of a project at one time: which files there are, and their texts when they are asked for. */
export interface CodeState {
  /** What identifies each file's content by its path. */
  readonly ids: ReadonlyMap<string, string>
  /** Texts only; files that hold something else are left out. */
  read(paths: readonly string[]): Promise<Map<string, string>>
}

export const nothingYet: CodeState = { ids: new Map(), read: async () => new Map() }

/** The files of `ids`, some with other texts than they have in `state`. */
export const stateWith = (
  state: CodeState,
  ids: CodeState['ids'],
  texts: ReadonlyMap<string, string>,
): CodeState => ({
  ids,
  read: async (paths) => {
    const wanted = paths.filter((path) => ids.has(path))
    const others = await state.read(wanted.filter((path) => !texts.has(path)))
    return new Map(
      wanted.flatMap((path) => {
        const text = texts.get(path) ?? others.get(path)
        return text === undefined ? [] : [[path, text] as const]
      }),
    )
  },
})
