import { suggest } from '../src/editor/engine/completions/suggest'
import { analyse } from '../src/editor/engine/diagnostics/analyse'
import { maxAnalysedLength } from '../src/editor/engine/editor-mode'
import { formatYaml } from '../src/editor/engine/yaml/format'
import { load } from '../src/editor/engine/yaml/read'
import { dump } from '../src/editor/engine/yaml/write'
import { metaSchemaOf } from '../src/editor/openapi-source/meta-schemas'
import { type Figure, median } from './frame'
import { largeDocument } from './large-document'

/** What the editors' worker does while someone types: in a small document and in the largest that it still follows. */
export async function run(): Promise<Figure[]> {
  const whole = JSON.parse(largeDocument())
  const figures: Figure[] = []
  for (const limit of [5_000, maxAnalysedLength]) {
    for (const mode of ['yaml', 'json'] as const) {
      figures.push(...(await typingIn(withSomePaths(whole, limit, mode), mode)))
    }
  }
  return figures
}

type Mode = 'yaml' | 'json'

const written = (value: object, mode: Mode): string =>
  mode === 'json' ? JSON.stringify(value, null, 2) : dump(value, { noRefs: true, lineWidth: -1 })

async function typingIn(document: object, mode: Mode): Promise<Figure[]> {
  const json = written(document, 'json')
  const text = written(document, mode)
  const baseline = await median(() => JSON.parse(json))
  const schema = metaSchemaOf(text)
  const lines = text.split('\n')
  const cursor = { line: lines.length - 4, column: lines.at(-5)!.length + 1 }
  /** Every keystroke makes a text that nothing remembers. */
  let keystroke = 0
  const typed = () => text + ' '.repeat(++keystroke % 50)

  const size = `${lines.length} lines of ${mode.toUpperCase()}`
  const figure = async (name: string, work: () => unknown): Promise<Figure> => {
    work()
    const ms = await median(work, 9)
    return { name: `${name}, ${size}`, ms, ratio: ms / baseline }
  }
  const enabled = { enableCompletion: true, enableInlineSuggestions: false }
  return [
    { name: `JSON.parse of the same, ${size}`, ms: baseline, ratio: 1 },
    ...(mode === 'yaml' ? [await figure('read', () => load(typed()))] : []),
    await figure('diagnostics of syntax', () => analyse({ text: typed(), mode, schema, check: 'syntax' })),
    await figure('diagnostics with schema', () => analyse({ text: typed(), mode, schema, check: 'schema' })),
    await figure('suggestions', () => suggest({ text: typed(), mode, cursor, schema, ...enabled })),
    await figure('format', () => formatYaml(typed())),
  ]
}

/** The document with as many of its paths as fit. */
function withSomePaths({ openapi, info, paths }: Record<string, object>, limit: number, mode: Mode): object {
  const fitting: Record<string, object> = {}
  let room = limit - written({ openapi, info, paths: {} }, mode).length - 100
  for (const [path, item] of Object.entries(paths!)) {
    // One level deeper than it is measured here.
    const text = written({ [path]: item }, mode)
    const size = text.length + 2 * text.split('\n').length
    if (size > room) continue
    room -= size
    fitting[path] = item
  }
  return { openapi, info, paths: fitting }
}
