import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type * as TreeSitter from '@vscode/tree-sitter-wasm'

/** One node of a syntax tree, in our own memory: asking the parser's for each member is what would take the time. */
export class Syntax {
  constructor(
    readonly type: string,
    /** What the node is to its parent, such as `body`. */
    readonly field: string | null,
    readonly start: number,
    readonly end: number,
    readonly children: readonly Syntax[],
    private readonly source: Source,
  ) {}

  get text(): string {
    return this.source.text.slice(this.start, this.end)
  }

  /** The same node with something else in it, or in another place. */
  with({
    children = this.children,
    field = this.field,
  }: Partial<Pick<Syntax, 'children' | 'field'>>): Syntax {
    return new Syntax(this.type, field, this.start, this.end, children, this.source)
  }

  /** Counted from 1. */
  get line(): number {
    return this.source.lineAt(this.start)
  }

  /** Characters of its line before it. */
  get column(): number {
    return this.source.columnAt(this.start)
  }

  get lastLine(): number {
    return this.source.lineAt(this.end)
  }

  /** The comment for documentation that ends right above the node's first line. */
  get commentAbove(): string | undefined {
    const { text } = this.source
    let end = text.lastIndexOf('\n', this.start - 1)
    // What stands before it on its line belongs to it: `exports.list = async`.
    if (text.slice(end + 1, this.start).includes('=>')) return undefined
    while (end > 0 && /\s/.test(text[end - 1]!)) end--
    if (text.slice(end - 2, end) !== '*/') return undefined
    const start = text.lastIndexOf('/*', end - 2)
    return text.startsWith('/**', start) ? text.slice(start, end) : undefined
  }

  get(field: string): Syntax | undefined {
    return this.children.find((child) => child.field === field)
  }

  all(field: string): Syntax[] {
    return this.children.filter((child) => child.field === field)
  }

  first(...types: string[]): Syntax | undefined {
    return this.children.find((child) => types.includes(child.type))
  }

  every(...types: string[]): Syntax[] {
    return this.children.filter((child) => types.includes(child.type))
  }

  /** A word of the language's own before the first named part, such as `async` or `static`. */
  says(word: string): boolean {
    const end = this.get('name')?.start ?? this.get('body')?.start ?? this.end
    return new RegExp(`\\b${word}\\b`).test(this.source.text.slice(this.start, end))
  }
}

/** Where parts of a text begin, and the line of the file that each comes from. */
export type Lines = readonly (readonly [at: number, line: number])[]

class Source {
  #lines: number[] | undefined

  constructor(
    readonly text: string,
    private readonly given?: Lines,
  ) {}

  columnAt(offset: number): number {
    return offset - (this.text.lastIndexOf('\n', offset - 1) + 1)
  }

  lineAt(offset: number): number {
    this.#lines ??= this.given?.map(([at]) => at) ?? lineStarts(this.text)
    let [low, high] = [0, this.#lines.length]
    while (high - low > 1) {
      const middle = (low + high) >> 1
      if (this.#lines[middle]! <= offset) low = middle
      else high = middle
    }
    return this.given?.[low]?.[1] ?? low + 1
  }
}

function lineStarts(text: string): number[] {
  const starts = [0]
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) starts.push(at + 1)
  return starts
}

/**
 * What the parser's program itself can do. Its cursor stays in the memory of that between two of these calls; the one of
 * the library is carried there and back for each question, which takes longer than to parse.
 */
interface Cursor {
  _ts_tree_cursor_current_node_type_id_wasm(tree: number): number
  _ts_tree_cursor_current_field_id_wasm(tree: number): number
  _ts_tree_cursor_start_index_wasm(tree: number): number
  _ts_tree_cursor_end_index_wasm(tree: number): number
  _ts_tree_cursor_goto_first_child_wasm(tree: number): number
  _ts_tree_cursor_goto_next_sibling_wasm(tree: number): number
  _ts_tree_cursor_goto_parent_wasm(tree: number): number
  _ts_tree_cursor_delete_wasm(tree: number): void
}

const parsers = new Map<string, TreeSitter.Parser>()
/** Which types of nodes have names in the grammar, by their numbers. */
const namedTypes = new WeakMap<TreeSitter.Language, readonly boolean[]>()
let library: typeof TreeSitter | undefined
let cursor: Cursor | undefined
let folder = ''

/** Loads the grammars of these names; `parse` knows them afterwards. */
export async function loadGrammars(names: Iterable<string>): Promise<void> {
  const load = createRequire(import.meta.url)
  folder ||= join(dirname(load.resolve('@vscode/tree-sitter-wasm/package.json')), 'wasm')
  if (!library) {
    const loaded = load('@vscode/tree-sitter-wasm') as typeof TreeSitter
    const program = { locateFile: () => join(folder, 'tree-sitter.wasm') }
    await loaded.Parser.init(program)
    // It puts all that it can do beside what it was told.
    cursor = program as unknown as Cursor
    library = loaded
  }
  for (const name of names) {
    if (parsers.has(name)) continue
    const parser = new library.Parser()
    parser.setLanguage(await library.Language.load(join(folder, `tree-sitter-${name}.wasm`)))
    parsers.set(name, parser)
  }
}

/** Beyond it lie generated tables and hostile nests, and walking them would end our stack. */
const deepest = 1000

/**
 * The parser says so often that it has come further. Files of any size that people write need a fifth of it; one full of
 * mistakes may take for ever. A clock would leave out others on a busy machine.
 */
const mostReports = 100_000

/**
 * Broken code has a tree, too: what could not be read stands in it as `ERROR`.
 *
 * @param lines of a text that was put together from others
 */
export function parse(grammar: string, text: string, lines?: Lines): Syntax {
  const source = new Source(text, lines)
  const parser = parsers.get(grammar)
  if (!parser || !cursor) throw new Error(`No grammar of the name ${grammar} is loaded.`)
  let reports = 0
  let tree: TreeSitter.Tree | null = null
  try {
    tree = parser.parse(text, null, { progressCallback: () => ++reports > mostReports })
  } finally {
    // Else it would go on there with the next text.
    if (!tree) parser.reset()
  }
  if (!tree) throw new Error('Reading this file took too long. It was left out.')
  const { language } = tree
  const { types, fields } = language
  const isNamed = namedTypes.get(language) ?? types.map((_, type) => language.nodeTypeIsNamed(type))
  namedTypes.set(language, isNamed)
  const at = cursor
  const { 0: address } = tree as unknown as [number]
  const read = (type: number, field: number, depth: number): Syntax => {
    const start = at._ts_tree_cursor_start_index_wasm(address)
    const end = at._ts_tree_cursor_end_index_wasm(address)
    const children: Syntax[] = []
    if (depth < deepest && at._ts_tree_cursor_goto_first_child_wasm(address)) {
      do {
        const inner = at._ts_tree_cursor_current_node_type_id_wasm(address)
        const field = at._ts_tree_cursor_current_field_id_wasm(address)
        if (field || isNamed[inner] !== false) children.push(read(inner, field, depth + 1))
      } while (at._ts_tree_cursor_goto_next_sibling_wasm(address))
      at._ts_tree_cursor_goto_parent_wasm(address)
    }
    return new Syntax(types[type] || 'ERROR', fields[field] ?? null, start, end, children, source)
  }
  tree.walk()
  try {
    return read(at._ts_tree_cursor_current_node_type_id_wasm(address), 0, 0)
  } finally {
    at._ts_tree_cursor_delete_wasm(address)
    tree.delete()
  }
}
