import { inSteps } from '../../base/steps'
import { type Delta, DeltaReader } from './delta'
import { importGraph } from './import-graph'
import type {
  FileChange,
  ImportGraph,
  ProjectFile,
  ProjectSnapshot,
  ReviewWorkspace,
  SymbolFileEntry,
  SymbolMap,
} from './records'

export interface KnownProjectFile {
  file: ProjectFile
  symbols?: SymbolFileEntry
}

/** A snapshot as it travels. */
export interface SnapshotDelta {
  root: string
  skipped: string[]
  files: Delta
}

/** A workspace as it travels: who imports whom follows from the snapshot. */
export type WorkspaceDelta = Omit<ReviewWorkspace, 'changes' | 'graph'> & { changes: Delta }

const byPath = ([a]: [string, unknown], [b]: [string, unknown]) => (a < b ? -1 : 1)

/** Which states of the project a page has. */
export interface KnownStates {
  files: string
  changes: string
}

/** The page's copy of the project that the host reads. */
export class ProjectCopy {
  #files = new DeltaReader<KnownProjectFile>()
  #changes = new DeltaReader<FileChange>()
  #known: ReadonlyMap<string, KnownProjectFile> | undefined
  #snapshot: ProjectSnapshot | undefined
  #graph: { of: SymbolMap; graph: ImportGraph } | undefined

  get known(): KnownStates {
    return { files: this.#files.state, changes: this.#changes.state }
  }

  async snapshot({ root, skipped, files }: SnapshotDelta): Promise<ProjectSnapshot> {
    const known = await this.#files.read(files)
    const last = this.#snapshot
    if (last?.root === root && known === this.#known && isSameList(last.skipped, skipped)) return last
    const entries = [...known].sort(byPath)
    const symbols = entries.flatMap(([path, { symbols }]) => (symbols ? [[path, symbols] as const] : []))
    this.#known = known
    this.#snapshot = {
      root,
      files: entries.map(([, { file }]) => file),
      skipped,
      symbolMap: { files: Object.fromEntries(symbols) },
    }
    return this.#snapshot
  }

  async changes(delta: Delta): Promise<FileChange[]> {
    return [...(await this.#changes.read(delta))].sort(byPath).map(([, change]) => change)
  }

  async workspace(snapshot: ProjectSnapshot, delta: WorkspaceDelta): Promise<ReviewWorkspace> {
    const changes = await this.changes(delta.changes)
    return { ...delta, changes, graph: await this.#graphOf(snapshot.symbolMap) }
  }

  async #graphOf(symbolMap: SymbolMap): Promise<ImportGraph> {
    const last = this.#graph
    const graph =
      last && hasSameImports(last.of, symbolMap) ? last.graph : await inSteps(importGraph(symbolMap))
    this.#graph = { of: symbolMap, graph }
    return graph
  }
}

const isSameList = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((item, index) => item === b[index])

function hasSameImports(a: SymbolMap, b: SymbolMap): boolean {
  if (a === b) return true
  const paths = Object.keys(a.files)
  return (
    isSameList(paths, Object.keys(b.files)) &&
    paths.every((path) => isSameList(a.files[path]!.imports, b.files[path]!.imports))
  )
}
