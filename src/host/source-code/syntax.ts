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

const parsers = new Map<string, TreeSitter.Parser>()
let library: typeof TreeSitter | undefined
let folder = ''

/** Loads the grammars of these names; `parse` knows them afterwards. */
export async function loadGrammars(names: Iterable<string>): Promise<void> {
  const load = createRequire(import.meta.url)
  folder ||= join(dirname(load.resolve('@vscode/tree-sitter-wasm/package.json')), 'wasm')
  if (!library) {
    const loaded = load('@vscode/tree-sitter-wasm') as typeof TreeSitter
    await loaded.Parser.init({ locateFile: () => join(folder, 'tree-sitter.wasm') })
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
 * Broken code has a tree, too: what could not be read stands in it as `ERROR`.
 *
 * @param lines of a text that was put together from others
 */
export function parse(grammar: string, text: string, lines?: Lines): Syntax {
  const source = new Source(text, lines)
  const tree = parsers.get(grammar)?.parse(text)
  if (!tree) throw new Error(`No grammar of the name ${grammar} is loaded.`)
  const cursor = tree.walk()
  const read = (depth: number): Syntax => {
    const { nodeType, currentFieldName, startIndex, endIndex } = cursor
    const children: Syntax[] = []
    if (depth < deepest && cursor.gotoFirstChild()) {
      do {
        if (cursor.nodeIsNamed || cursor.currentFieldName) children.push(read(depth + 1))
      } while (cursor.gotoNextSibling())
      cursor.gotoParent()
    }
    return new Syntax(nodeType, currentFieldName, startIndex, endIndex, children, source)
  }
  try {
    return read(0)
  } finally {
    cursor.delete()
    tree.delete()
  }
}
