import { pointerKeys } from '../../../openapi/json-pointer'
import { childrenOf, contentsOf, endMark, idOf, type PreviewNode, pathOf } from './preview-nodes'

/** Which branches are open: all or none of them, but for these. It stays small, whatever the tree holds. */
export interface Folds {
  isOpen: boolean
  except: ReadonlySet<string>
}

/** What a table shows of a node. */
export interface PreviewRow extends Pick<PreviewNode, 'depth' | 'label' | 'kind'> {
  /** Unique in its tree, and the same in the next answer. */
  id: string
  path: string
  /** An item of a list, whose label is its place. */
  isItem: boolean
  /** Of a long value the part that counts. */
  value: string
  /** Where in the whole value that begins. */
  start: number
  /** Of the whole value. */
  length: number
  isBranch: boolean
  isOpen: boolean
  contents: ReturnType<typeof contentsOf>
  isMatch: boolean
}

export interface PreviewQuestion {
  /** The rows that are in view, by their places. */
  from: number
  to: number
  /** The row that its reader is at, by its id. */
  active?: string | undefined
  query: string
  /** What is to happen before the tree is looked at. */
  step?:
    | { toggle: string }
    /** All branches. */
    | { open: boolean }
    /** One of those that the query finds, by its place among them. */
    | { match: number }
    /** A row by its id, or by its place. */
    | { show: string | number }
  /** Nodes whose whole values are wanted. */
  copy?: readonly string[]
}

/** The part of a tree that is in view, and a little around it. */
export interface PreviewView {
  folds: Folds
  /** Of all nodes, open or not. */
  count: number
  /** Of all rows. */
  length: number
  /** Some have no place in any table. */
  isCut: boolean
  /** Where the rows begin. */
  from: number
  rows: PreviewRow[]
  matches: number
  active?: { at: number; row: PreviewRow } | undefined
  /** The active row is to come into view. */
  isLedThere: boolean
  copied?: string[]
}

/** A higher table would end before its rows do: no browser scrolls further than 2 ** 25 pixels. */
const mostRows = 1_000_000
/** Of YAML, which can repeat itself without end. */
const mostNodes = 20_000_000
/** Whose branches a search opens at once; those of the others when their turn comes. */
const mostOpened = 1000
/** More rows on both sides, for whoever scrolls on. */
const around = 60
/** Of a value, as wide as any table. */
const mostShown = 400

function idsAbove({ up }: PreviewNode): string[] {
  const ids: string[] = []
  for (let above = up; above; above = above.up) ids.push(idOf(above))
  return ids
}

/** What a document holds, as rows of which some are open. Nothing is made of a branch before it is opened. */
export class PreviewTree {
  readonly #count: number
  #folds: Folds
  #rows: PreviewNode[] = []
  #isCut = false
  #query = ''
  #matches: PreviewNode[] = []

  /** @param folds of an earlier tree; else the elements on top are open */
  constructor(
    private readonly top: readonly PreviewNode[],
    folds?: Folds,
  ) {
    this.#folds = folds ?? {
      isOpen: false,
      except: new Set(top.filter(({ depth }) => depth === 0).map(idOf)),
    }
    let count = 0
    for (const _ of this.#nodes()) count++
    this.#count = count
    this.#lay()
  }

  look({ from, to, active, query, step, copy }: PreviewQuestion): PreviewView {
    this.#search(query)
    const wanted = step && this.#take(step)
    const at = this.#placeOf(wanted ?? active)
    const isLedThere = wanted !== undefined && at >= 0
    // It will stand in the middle.
    const start = isLedThere ? at - Math.ceil((to - from) / 2) : from
    const first = Math.max(0, start - around)
    const rows = this.#rows.slice(first, start + to - from + around).map(this.#rowOf)
    return {
      folds: this.#folds,
      count: this.#count,
      length: this.#rows.length,
      isCut: this.#isCut,
      from: first,
      rows,
      matches: this.#matches.length,
      ...(at >= 0 && { active: { at, row: rows[at - first] ?? this.#rowOf(this.#rows[at]!) } }),
      isLedThere,
      ...(copy && { copied: copy.map((id) => this.#rows[this.#placeOf(id)]?.value ?? '') }),
    }
  }

  /** Names the row to which it leads. */
  #take(step: NonNullable<PreviewQuestion['step']>): string | undefined {
    if ('toggle' in step) {
      this.#turn([step.toggle])
      return undefined
    }
    if ('open' in step) {
      this.#folds = { isOpen: step.open, except: new Set() }
      this.#lay()
      return undefined
    }
    if ('match' in step) {
      const match = this.#matches[step.match]
      return match && this.#reveal(match)
    }
    const node = typeof step.show === 'number' ? this.#rows[step.show] : this.#find(step.show)
    return node && this.#reveal(node)
  }

  #isOpenAt(id: string): boolean {
    return this.#folds.isOpen !== this.#folds.except.has(id)
  }

  readonly #isOpen = (node: PreviewNode): boolean => {
    if (!node.content) return false
    return this.#folds.except.size > 0 ? this.#isOpenAt(idOf(node)) : this.#folds.isOpen
  }

  /** Opens what is closed, and closes what is open. */
  #turn(ids: readonly string[]): void {
    if (ids.length === 0) return
    const except = new Set(this.#folds.except)
    for (const id of ids) if (!except.delete(id)) except.add(id)
    this.#folds = { ...this.#folds, except }
    this.#lay()
  }

  #openAll(ids: Iterable<string>): void {
    this.#turn([...new Set(ids)].filter((id) => !this.#isOpenAt(id)))
  }

  #reveal(node: PreviewNode): string {
    const id = idOf(node)
    this.#openAll(idsAbove(node))
    if (this.#placeOf(id) < 0) {
      // So many are open that there is no place for it.
      this.#folds = { isOpen: false, except: new Set(idsAbove(node)) }
      this.#lay()
    }
    return id
  }

  /** Puts all that is open into rows. */
  #lay(): void {
    this.#rows = []
    for (const node of this.#nodes(this.#isOpen)) {
      if (this.#rows.length === mostRows) break
      this.#rows.push(node)
    }
    this.#isCut = this.#rows.length === mostRows
    if (this.#isCut) this.#rows.push(endMark(this.#rows.at(-1)!.up ?? this.top[0]!, 'Node limit reached'))
  }

  /** Each node before its children. Without recursion: a hostile body is deeper than any call stack. */
  *#nodes(isEntered: (node: PreviewNode) => boolean = () => true): Generator<PreviewNode> {
    const waiting = this.top.toReversed()
    for (let seen = 0; seen < mostNodes; seen++) {
      const node = waiting.pop()
      if (!node) return
      yield node
      if (!node.content || !isEntered(node)) continue
      const children = childrenOf(node)
      for (let place = children.length - 1; place >= 0; place--) waiting.push(children[place]!)
    }
  }

  #find(id: string): PreviewNode | undefined {
    const isAbove = (node: PreviewNode) => id.startsWith(`${idOf(node)}/`)
    for (const node of this.#nodes(isAbove)) if (idOf(node) === id) return node
    return undefined
  }

  /** Of a row; -1 where there is none. */
  #placeOf(id: string | undefined): number {
    if (id === undefined) return -1
    const keys = pointerKeys(id)
    const [depth, key] = [keys.length - 1, keys.at(-1)]
    return this.#rows.findIndex((node) => node.depth === depth && node.key === key && idOf(node) === id)
  }

  #search(query: string): void {
    const wanted = query.trim().toLowerCase()
    if (wanted === this.#query) return
    this.#query = wanted
    this.#matches = []
    if (!wanted) return
    for (const node of this.#nodes()) if (this.#holds(node)) this.#matches.push(node)
    this.#openAll(this.#matches.slice(0, mostOpened).flatMap(idsAbove))
  }

  readonly #holds = (node: PreviewNode): boolean =>
    node.value.toLowerCase().includes(this.#query) || pathOf(node).toLowerCase().includes(this.#query)

  readonly #rowOf = (node: PreviewNode): PreviewRow => {
    const { depth, label, kind, value, content } = node
    const found = this.#query ? value.toLowerCase().indexOf(this.#query) : -1
    // What was searched for has to be seen.
    const start = found > mostShown / 10 ? found - mostShown / 20 : 0
    return {
      depth,
      label,
      kind,
      id: idOf(node),
      path: pathOf(node),
      isItem: Array.isArray(node.up?.content),
      value: value.slice(start, start + mostShown),
      start,
      length: value.length,
      isBranch: content !== undefined,
      isOpen: this.#isOpen(node),
      contents: contentsOf(node),
      isMatch: this.#query !== '' && this.#holds(node),
    }
  }
}
