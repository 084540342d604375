import { groupBy } from '../../openapi/import/group-by'
import { isFoundByImports } from '../model/import-graph'
import type { ImportGraph, ProjectSnapshot } from '../model/records'

/** What the place of a file in its project tells of it. */
export interface ProjectFileInfo {
  path: string
  dependencies: readonly string[]
  dependents: readonly string[]
  /** Other files with the same text. */
  duplicates: readonly string[]
  temporary: boolean
}

const leastDuplicate = 80
const coreDependents = 3
const isTemporary = (path: string) =>
  /(?:^|\/)(?:tmp|temp|\.cache)(?:\/|$)|\.(?:bak|tmp|orig|swp)$/.test(path)

export const isCore = ({ dependents }: ProjectFileInfo): boolean => dependents.length >= coreDependents

/** The filters of the project's files, by the key of their text. */
export const structureFilters = {
  files: () => true,
  coreCandidate: isCore,
  temporaryCandidate: ({ temporary }) => temporary,
  duplicateCandidate: ({ duplicates }) => duplicates.length > 0,
  unreferencedCandidate: ({ path, dependents }) => dependents.length === 0 && isFoundByImports(path),
} satisfies Record<string, (file: ProjectFileInfo) => boolean>

export type StructureFilter = keyof typeof structureFilters

/** Of all files, those first that most others need. */
export function fileSignals({ files }: ProjectSnapshot, graph: ImportGraph): ProjectFileInfo[] {
  const sameText = groupBy(files, ({ content }) => content.trim())
  return files
    .map(({ path, content }) => {
      const text = content.trim()
      const same = text.length >= leastDuplicate ? sameText.get(text)! : []
      return {
        path,
        dependencies: graph.dependencies[path] ?? [],
        dependents: graph.dependents[path] ?? [],
        duplicates: same.flatMap((other) => (other.path === path ? [] : [other.path])),
        temporary: isTemporary(path),
      }
    })
    .sort((a, b) => b.dependents.length - a.dependents.length || a.path.localeCompare(b.path))
}
