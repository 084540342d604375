import { fitting } from '../../program/fitting-pattern'
import type { Tracing } from '../../program/natives'
import { holes } from '../../program/values'
import { withParameters } from './symfony-parameters'

// Rules of the framework's security name addresses by expressions, and routes have variables in theirs.

/** Whether an expression of the settings means an address; undefined where that can't be told. */
export type Place = (path: string) => boolean | 'rarely' | undefined

/** What may stand in an address for one of its variables. */
const samples = ['x', '7', 'en']
const variable = /\{!?\w+(?:<(?:[^{}]|\{[^{}]*\})*>)?[^{}]*\}/g
const isLanguage = /\{!?_?(?:locale|lang)/
const language = /^[a-z]{2}(?:_[A-Z]{2})?$/

/** `^/api/(doc|info)$`; what is no expression that we know may mean anything. */
export function placeOf(tracing: Tracing, said: unknown): Place {
  const text = withParameters(tracing, String(said ?? '^/'))
  const fits = text.search(holes) < 0 ? fitting(text) : undefined
  const words = [...new Set(text.match(/\w+/g))]
  return (path) => {
    if (!fits) return undefined
    // `^/{_locale}/` names a variable as routes do.
    if (!path.includes('{') || (text.includes('{') && fits(path))) return fits(path)
    // `^/api` means nothing below `/{_locale}`.
    const filled = (one: string, word: string) => (isLanguage.test(one) && !language.test(word) ? 'en' : word)
    const isFit = (word: string) => fits(path.replace(variable, (one) => filled(one, word)))
    const found = new Set(samples.map(isFit))
    if (found.size > 1) return undefined
    if (found.has(true)) return true
    // `^/users/new` means one of `/users/{name}`, and `^/(de|fr)/users` all of `/{_locale}/users`.
    const fitted = words.filter(isFit)
    const isAnyLanguage = isLanguage.test(path) && fitted.some((word) => language.test(word))
    return fitted.length > 0 && (isAnyLanguage ? undefined : 'rarely')
  }
}
