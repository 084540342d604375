import type { SourceCode } from './code'
import { grammarsFor, type LanguageId, languageOf } from './languages/languages'
import { type Outline, outlineOf } from './outline'
import { loadGrammars, parse } from './syntax'

/**
 * The entrance for whoever wants to know what stands in source files. Nothing of them is run. Load what their
 * languages need first:
 *
 *     await prepareFor(paths)
 *     const outline = readOutline('src/app.ts', text)
 */
export const prepareFor = (paths: Iterable<string>): Promise<void> => loadGrammars(grammarsFor(paths))

/** The values and types of a file; undefined in a language that we don't read. */
export function readCode(path: string, text: string): (SourceCode & { language: LanguageId }) | undefined {
  const language = languageOf(path)
  return language && { ...language.read(parse(language.grammar, text)), language: language.id }
}

/** Its imports, symbols, references and bindings; undefined in a language that we don't read. */
export function readOutline(path: string, text: string): Outline | undefined {
  const language = languageOf(path)
  if (!language) return undefined
  const root = parse(language.grammar, text)
  const { imports, exports, body } = language.read(root)
  const names = new Set(exports?.flatMap(({ value }) => (value?.is === 'name' ? [value.name] : [])))
  // Languages without a list of exports say it at the definition, or by its name.
  for (const one of body) {
    if ((one.is === 'function' || one.is === 'type') && one.code.exported) names.add(one.code.name)
  }
  return outlineOf(root, imports, names)
}
