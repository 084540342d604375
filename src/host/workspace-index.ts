import { realpath, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { dump, load } from 'js-yaml'
import { isRecord } from '../base/record'
import { readIfThere } from './read-if-there'
import { writeWhole } from './write-whole'

export interface WorkspaceIndex {
  /** Files in the order in which they were opened. */
  documents: { id: string; path: string }[]
  activeId: string | null
}

export const indexPathIn = (folder: string): string => join(folder, 'workspace.yaml')

const explanation = '# The documents that Korrindal has open. Written by the program.\n'

export const indexText = ({ documents, activeId }: WorkspaceIndex): string =>
  explanation + dump({ version: 1, activeId, documents }, { lineWidth: -1 })

/** Throws when the file is there and can't be read now: that is no empty workspace. */
export async function readIndex(path: string): Promise<WorkspaceIndex> {
  const text = await readIfThere(path)
  if (text === null) return { documents: [], activeId: null }
  try {
    return parseIndex(text)
  } catch (error) {
    const aside = path.replace('.yaml', `.damaged-${Date.now()}.yaml`)
    console.error(`[documents] The workspace index is damaged and was set aside as ${aside}.`, error)
    await rename(path, aside)
    return { documents: [], activeId: null }
  }
}

/** Fails for a damaged one. */
export function parseIndex(text: string): WorkspaceIndex {
  const { documents, activeId } = load(text) as { documents: unknown[]; activeId: unknown }
  return {
    documents: documents.filter(isEntry).map(({ id, path }) => ({ id, path })),
    activeId: typeof activeId === 'string' ? activeId : null,
  }
}

const isEntry = (value: unknown): value is { id: string; path: string } =>
  isRecord(value) && typeof value.id === 'string' && typeof value.path === 'string'

/** The id of the document that has this file, for a program that only looks. Fails when nobody can tell now. */
export async function documentAt(folder: string, path: string): Promise<string | undefined> {
  const text = await readIfThere(indexPathIn(folder))
  if (text === null) return
  const wanted = await whereabouts(path)
  for (const { id, path } of parseIndex(text).documents) if ((await whereabouts(path)) === wanted) return id
}

/** The same file has the same whereabouts, whatever links lead to it. */
export const whereabouts = (path: string): Promise<string> => realpath(path).catch(() => path)

export const writeIndex = (path: string, index: WorkspaceIndex) => writeWhole(path, indexText(index))
