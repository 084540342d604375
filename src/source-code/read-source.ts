import type { Import, SourceCode, Statement } from './code'
import { grammarsFor, type LanguageId, languageOf } from './languages/languages'
import type { RustMacros } from './languages/rust-macros'
import { withoutTests } from './languages/rust-tests'
import { type Outline, outlineOf } from './outline'
import { loadGrammars, parse } from './syntax'

/**
 * Reads source files without running them. Load what their languages need first:
 *
 *     await prepareFor(paths)
 *     const outline = readOutline('src/app.ts', text)
 */
export const prepareFor = (paths: Iterable<string>): Promise<void> => loadGrammars(grammarsFor(paths))

/**
 * The values and types of a file; undefined in a language that we don't read.
 *
 * @param macros those of its program
 */
export function readCode(
  path: string,
  text: string,
  macros?: RustMacros,
): (SourceCode & { language: LanguageId }) | undefined {
  const language = languageOf(path)
  if (!language) return undefined
  if (language.id === 'rust' && macros) {
    const root = parse(language.grammar, withoutTests(text))
    return { ...language.read(macros.expanded(root, path)), language: language.id }
  }
  const root = parse(language.grammar, language.prepare?.(text) ?? text)
  return { ...language.read(root), language: language.id }
}

/**
 * Its imports, symbols, references and bindings; undefined in a language that we don't read.
 *
 * @param linked names what an import means in another way
 */
export function readOutline(
  path: string,
  text: string,
  linked: (one: Import) => Import = (one) => one,
): Outline | undefined {
  const language = languageOf(path)
  if (!language) return undefined
  const root = parse(language.grammar, language.prepare?.(text) ?? text)
  const { imports, exports = [], body } = language.read(root)
  const names = new Set(exports.flatMap(({ value }) => (value?.is === 'name' ? [value.name] : [])))
  // Languages without a list of exports say it at the definition, or by its name.
  for (const one of body) {
    if ((one.is === 'function' || one.is === 'type') && one.code.exported) names.add(one.code.name)
  }
  const passedOn = exports.flatMap(({ from }) => (from ? [nameless(from)] : []))
  // Pages are loaded on demand from anywhere in a script.
  const onDemand = language.id === 'javascript' ? text.matchAll(/\bimport\(\s*(['"])([^'"\n]+)\1\s*\)/g) : []
  const loaded = Array.from(onDemand, ([, , from]) => nameless(from!))
  return outlineOf(root, [...imports, ...requiredIn(body), ...passedOn, ...loaded].map(linked), names)
}

/** What is used without a name of its own here. */
const nameless = (from: string): Import => ({ local: '', imported: '*', from, line: 0 })

/** `const users = require('./users')`, `const { find } = require('./users')` */
function requiredIn(body: readonly Statement[]): Import[] {
  return body.flatMap((one) => {
    if (one.is !== 'let' || one.value?.is !== 'call') return []
    const { to, args, line } = one.value
    const [first] = args
    if (to.is !== 'name' || to.name !== 'require' || first?.value.is !== 'text') return []
    const from = first.value.value
    if (typeof one.to === 'string') return [{ local: one.to, imported: '*', from, line }]
    if (!('fields' in one.to)) return [nameless(from)]
    return one.to.fields.flatMap((field) =>
      typeof field.to === 'string' ? [{ local: field.to, imported: field.key, from, line }] : [],
    )
  })
}
