/*
 * Turns the deltas that arrive for a project into a snapshot, a list of changes and a review
 * workspace. Three readers keep the files, symbols and changes received so far, and their states
 * tell which version a page already has. Results are remembered next to them, so that a delta that
 * alters nothing yields the same snapshot object; fileOf, for one, caches by that identity. A
 * workspace is built on a snapshot read before it, as its import graph comes from that snapshot's
 * symbol map.
 */
import { inSteps } from '../../base/steps'
import { type Delta, DeltaReader, type Pieces } from './delta'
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

/** A snapshot as it travels. */
export interface SnapshotDelta {
  root: string
  skipped: string[]
  awaitsSymbols: boolean
  files: Delta
  symbols: Delta
}

/** A workspace as it travels: who imports whom follows from the snapshot. */
export type WorkspaceDelta = Omit<ReviewWorkspace, 'changes' | 'graph'> & { changes: Delta }

/**
 * Compares by code unit and not by locale, so the order is the same on every machine. Map keys are
 * unique, which is why equal keys need no case.
 */
const sorted = <Value>(values: ReadonlyMap<string, Value>) => [...values].sort(([a], [b]) => (a < b ? -1 : 1))

/** Makes the same of the same, once. */
function lastOf<From, Made>(make: (from: From) => Made): (from: From) => Made {
  // Only the latest input is remembered, and it is compared by identity: a map that was changed in
  // place would keep its old result.
  let last: { from: From; made: Made } | undefined
  return (from) => {
    if (last?.from !== from) last = { from, made: make(from) }
    return last.made
  }
}

/** Which states of the project a page has. */
export interface KnownStates {
  files: string
  symbols: string
  changes: string
}

/** The page's copy of the project that the host reads. */
export class ProjectCopy {
  readonly #files: DeltaReader<ProjectFile>
  readonly #symbols: DeltaReader<SymbolFileEntry>
  readonly #changes: DeltaReader<FileChange>
  #snapshot: ProjectSnapshot | undefined
  #fileList = lastOf((files: ReadonlyMap<string, ProjectFile>) => sorted(files).map(([, file]) => file))
  #symbolMap = lastOf((files: ReadonlyMap<string, SymbolFileEntry>) => ({
    files: Object.fromEntries(sorted(files)),
  }))
  #graph: { of: SymbolMap; graph: ImportGraph } | undefined

  /** @param take gets the pieces of a delta that wait under a name */
  constructor(take: (name: string) => Promise<Pieces>) {
    this.#files = new DeltaReader(take)
    this.#symbols = new DeltaReader(take)
    this.#changes = new DeltaReader(take)
  }

  get known(): KnownStates {
    return { files: this.#files.state, symbols: this.#symbols.state, changes: this.#changes.state }
  }

  async snapshot({ root, skipped, awaitsSymbols, ...deltas }: SnapshotDelta): Promise<ProjectSnapshot> {
    // Both reads are started before either is awaited, so the symbols don't have to wait for the
    // files.
    const reading = [this.#files.read(deltas.files), this.#symbols.read(deltas.symbols)] as const
    const [files, symbolMap] = [this.#fileList(await reading[0]), this.#symbolMap(await reading[1])]
    // Taken after the awaits: nothing yields from here to the assignment, so another call can't
    // replace the snapshot in between.
    const last = this.#snapshot
    const isSame =
      last?.root === root &&
      last.files === files &&
      last.symbolMap === symbolMap &&
      last.awaitsSymbols === awaitsSymbols &&
      isSameList(last.skipped, skipped)
    // The lists of files and symbols can be compared by identity thanks to lastOf, while skipped
    // is a plain list and is compared item by item.
    if (!isSame) this.#snapshot = { root, files, skipped, symbolMap, awaitsSymbols }
    return this.#snapshot!
  }

  async changes(delta: Delta): Promise<FileChange[]> {
    return sorted(await this.#changes.read(delta)).map(([, change]) => change)
  }

  async workspace(snapshot: ProjectSnapshot, delta: WorkspaceDelta): Promise<ReviewWorkspace> {
    const changes = await this.changes(delta.changes)
    return { ...delta, changes, graph: await this.#graphOf(snapshot.symbolMap) }
  }

  async #graphOf(symbolMap: SymbolMap): Promise<ImportGraph> {
    const last = this.#graph
    // Building the graph is the costly part, so it is kept while the imports are the same, even if
    // symbols or references differ.
    const graph =
      last && hasSameImports(last.of, symbolMap) ? last.graph : await inSteps(importGraph(symbolMap))
    // The newer map is stored even with a reused graph, so the next call with it ends at the
    // identity check.
    this.#graph = { of: symbolMap, graph }
    return graph
  }
}

const isSameList = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((item, index) => item === b[index])

/**
 * The order of the paths counts too, which works because #symbolMap sorts them. An added or
 * removed file makes the maps differ even if no import was edited.
 */
function hasSameImports(a: SymbolMap, b: SymbolMap): boolean {
  if (a === b) return true
  const paths = Object.keys(a.files)
  return (
    isSameList(paths, Object.keys(b.files)) &&
    paths.every((path) => isSameList(a.files[path]!.imports, b.files[path]!.imports))
  )
}
