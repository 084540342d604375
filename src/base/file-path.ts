// Of files on any system: Windows has drives, and takes both slashes.

const isWhole = (path: string): boolean => /^(?:[\\/]|[a-z]:[\\/])/i.test(path)
const piecesOf = (path: string): string[] => path.split(/[\\/]/)

/** As seen from the folder of another file; unchanged where no way leads there. */
export function pathBeside(file: string, path: string): string {
  const from = piecesOf(file).slice(0, -1)
  const to = piecesOf(path)
  if (!isWhole(file) || !isWhole(path) || from[0] !== to[0]) return path
  let shared = 0
  while (shared < from.length && from[shared] === to[shared]) shared++
  return [...from.slice(shared).map(() => '..'), ...to.slice(shared)].join('/') || '.'
}

/** The way back. */
export function wholePath(file: string, path: string): string {
  if (!isWhole(file) || isWhole(path)) return path
  const pieces = piecesOf(file).slice(0, -1)
  for (const piece of piecesOf(path)) {
    if (piece === '..') pieces.pop()
    else if (piece !== '.' && piece !== '') pieces.push(piece)
  }
  return pieces.join(file.includes('\\') ? '\\' : '/')
}
