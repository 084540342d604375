/** Of one system or the other; what a document says about folders may have been written on either. */
const partsOf = (path: string): string[] => path.split(/[\\/]+/)
const isAbsolute = (path: string): boolean => /^(?:[\\/]|[a-z]:)/i.test(path)

/** A folder as a file elsewhere can name it for everybody: "../server". */
export function folderFrom(file: string, folder: string): string {
  const [from, to] = [partsOf(file).slice(0, -1), partsOf(folder).filter((part, at) => part || at === 0)]
  let shared = 0
  while (shared < from.length && from[shared] === to[shared]) shared++
  // Another drive has no way there.
  if (shared === 0) return '.'
  return [...from.slice(shared).map(() => '..'), ...to.slice(shared)].join('/') || '.'
}

/** The folder that a file names so; empty for what is no file yet. */
export function folderBeside(file: string, named: string): string {
  if (isAbsolute(named)) return named
  if (!file) return ''
  const found = partsOf(file).slice(0, -1)
  for (const part of partsOf(named)) {
    if (part === '..') found.pop()
    else if (part && part !== '.') found.push(part)
  }
  return found.join(file.includes('\\') ? '\\' : '/') || '/'
}
