import { dump } from 'js-yaml'
import { atOnce } from '../src/base/steps'
import type { OpenApiDocument } from '../src/openapi/document'
import { renameFolder } from '../src/openapi/edit/folders'
import { buildNavigationTree } from '../src/openapi/navigation/build-navigation-tree'
import { parseSpec, parseSpecCached } from '../src/openapi/parse-spec'
import { replaceOperationInText } from '../src/openapi/replace-operation'
import { updateText } from '../src/openapi/text/update-text'
import { type Figure, median, peakMemory } from './frame'
import { largeDocument } from './large-document'

/** What a large document costs between a key stroke and the next screen. */
export async function run(): Promise<Figure[]> {
  const json = largeDocument()
  const document: OpenApiDocument = JSON.parse(json)
  const yaml = dump(document, { noRefs: true, lineWidth: -1 })
  const paths = Object.keys(document.paths!)
  const path = paths[paths.length >> 1]!
  const [method, operation] = Object.entries(document.paths![path]!)[0]!

  const parse = () => JSON.parse(json)
  const baseline = await median(parse, 9)
  const figure = async (name: string, work: () => unknown): Promise<Figure> => {
    const ms = await median(work, 9)
    return { name, ms, ratio: ms / baseline, note: await peakMemory(work) }
  }
  const changed = { ...(operation as object), summary: 'Edited' }
  const pathItem = { ...document.paths![path], [method]: changed }
  const edited = { ...document, paths: { ...document.paths, [path]: pathItem } }
  const renamed = renameFolder(document, 'repos', 'repositories')
  return [
    { name: 'JSON.parse of the 13 MB document', ms: baseline, note: await peakMemory(parse) },
    await figure('parse its YAML form', () => parseSpec(yaml)),
    await figure('navigation tree', () => atOnce(buildNavigationTree(document))),
    await figure('replace one operation in the JSON text, parsing included', () => {
      // Two other texts take the places in the parse cache.
      parseSpecCached('a: 1')
      parseSpecCached('a: 2')
      replaceOperationInText(json, path, method, changed)
    }),
    await figure('the same once it is parsed', () => updateText(json, document, edited)),
    await figure('the same in the YAML text', () => updateText(yaml, document, edited)),
    await figure('rename a folder of 200 operations', () => updateText(json, document, renamed)),
    await figure('the same in the YAML text', () => updateText(yaml, document, renamed)),
  ]
}
