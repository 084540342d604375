type Placed = { id: string; name: string; path: string | null }

/** The folder that tells a document from others of its name: the nearest in which none of them lies. */
export function folderThatTells(documents: readonly Placed[], id: string): string | undefined {
  const document = documents.find((each) => each.id === id)
  if (!document?.path) return undefined
  const namesakes = documents.filter((other) => other.name === document.name && other.id !== id)
  if (namesakes.length === 0) return undefined
  const others = namesakes.map(({ path }) => foldersOf(path ?? ''))
  return foldersOf(document.path).find((folder, place) => others.every((other) => other[place] !== folder))
}

/** The nearest first. */
const foldersOf = (path: string): string[] => path.split(/[\\/]/).filter(Boolean).slice(0, -1).reverse()
