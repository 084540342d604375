import type { LanguageId } from '../languages/languages'
import type { Holding } from '../types/rules'
import { typeRules } from '../types/type-rules'
import type { Meaning } from './meanings'
import type { Typed } from './values'

const shortOf = (name: string) => name.split(/\.|::|\\/).at(-1)!

/** What a generic type holds, and how: a promise of users, a list of them. */
export function heldBy(
  { name, of }: Extract<Meaning, { is: 'foreign' }>,
  language: LanguageId,
): { as: Holding; of: Typed } | undefined {
  const { holds } = typeRules[language]
  const short = shortOf(name)
  const as = Object.hasOwn(holds, name) ? holds[name] : Object.hasOwn(holds, short) ? holds[short] : undefined
  const held = as === 'map' ? of.at(-1) : of[0]
  return as && held ? { as, of: held } : undefined
}

/**
 * What a generic type of a package makes of the one that it holds. Several packages may have one of that name, which the
 * file tells that names it: `Answer<T>` may stand for `Answer<Page<Car>>` of another one.
 */
export function wrappedBy({ name, module }: Extract<Meaning, { is: 'foreign' }>) {
  const { language, code } = module
  const { wraps = {} } = typeRules[language]
  const short = shortOf(name)
  const from = code.imports.find(({ local }) => local === short)?.from
  const exact = `${from}.${short}`
  if (Object.hasOwn(wraps, exact)) return wraps[exact]
  if (from !== undefined || Object.hasOwn(wraps, short)) return wraps[short]
  return Object.entries(wraps).find(([known]) => shortOf(known) === short)?.[1]
}

/** The schema of a type that is none of the project's own. */
export function basicSchema(name: string, language: LanguageId) {
  const { basics } = typeRules[language]
  if (Object.hasOwn(basics, name)) return basics[name]
  const short = shortOf(name)
  return Object.hasOwn(basics, short) ? basics[short] : undefined
}
