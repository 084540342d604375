import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Module } from '../../program/values'
import { goTogether } from './modules'
import { isBuiltWith } from './packages'

// Jersey first looks for the class that answers a request, by the paths of classes alone, and doesn't come back: what
// another class has at such an address is never reached.

const isJersey = isBuiltWith(/\b(?:jersey|dropwizard)\b/)

/** A class that answers below a path of its own. */
export interface Root {
  code: TypeCode
  module: Module
  /** The whole of it, with all that stands before the program's paths. */
  path: string
}

const partsOf = (path: string): string[] => path.split('/').filter(Boolean)
const isVariable = (part: string) => /^\{\s*[\w.-]+\s*\}$/.test(part)
/** How much of a path is no variable: the class with most of it is asked. */
const lettersIn = (path: string) => path.replace(/\{[^}]*\}/g, '').length

/** Whether all requests for an address fit the path of a class; a condition of a variable may leave some to others. */
function takes({ path, code }: Root, address: string): boolean {
  const [own, asked] = [partsOf(path), partsOf(address)]
  const isLonger = asked.length > own.length
  return (
    asked.length >= own.length &&
    own.every((part, at) => isVariable(part) || part === asked[at]) &&
    (!isLonger || code.methods.some(({ marks }) => marks.some(({ name }) => name === 'Path')))
  )
}

/** Whether another class stands before what one has at an address. */
export function isHiddenBy(tracer: Tracing, roots: readonly Root[], root: Root): (path: string) => boolean {
  const { path: file } = root.module
  if (!isJersey(tracer, file)) return () => false
  const others = roots.filter(
    (one) => lettersIn(one.path) > lettersIn(root.path) && goTogether(tracer.program, one.module.path, file),
  )
  return (path) => others.some((one) => takes(one, path))
}
