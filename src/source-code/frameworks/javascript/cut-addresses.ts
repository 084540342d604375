import type { Tracing } from '../../program/natives'
import { pathOfPattern } from '../../program/pattern-path'
import { type Located, plainTextOf } from '../../program/values'
import { sourceOf } from '../handler-code'

// Middleware before all routes may remove a prefix that every address must have: `req.url = rest`. Another one puts a
// prefix there that nobody writes: `req.url = INNER + req.url`.

const rewrites = /\.url\s*=(?!=)/

/** `/^\\/v(\\d+)(\\/.*)$/`: what stands before the rest. */
const beforeRest = /\/\^((?:\\.|[^\\\n/])+?)\(\\\/(?:\.[*+])?\)?\$?\/(?=\.exec\(|\))/
/** `if (!match) return next(error)` */
const refusesOthers =
  /(?:!\s*\w+|\w+\s*===?\s*(?:null|undefined))\s*\)\s*\{?\s*(?:return\b|throw\b|next\(\s*\w|res)/
/** `if (version !== 1)` */
const onlyNumber = /!==?\s*['"]?(\d+)\b/

/** `if (!req.url.startsWith('/api')) return next(error)` */
const startRefused =
  /!\s*\w+\.(?:url|path|originalUrl)\.startsWith\(\s*['"](\/[^'"]+?)\/?['"]\s*\)\s*\)\s*\{?\s*(?:return\b|throw\b|next\(\s*\w|res)/

/** The prefix that this code removes, if it refuses requests without it. */
export function beginningCut(source: string): string | undefined {
  if (!rewrites.test(source)) return undefined
  const plain = startRefused.exec(source)?.[1]
  if (plain) return plain
  const pattern = refusesOthers.test(source) ? beforeRest.exec(source)?.[1] : undefined
  const path = pattern && pathOfPattern(`/^${pattern}$/`)
  const number = onlyNumber.exec(source)?.[1]
  return path && number ? path.replace(/:\w+\(\\d[+*]?\)/, number) : path
}

const putsAnew = /\.url\s*=(?!=)([^;\n]*)/g
const putsBefore = /`\$\{(\w+)\}\$\{\w+\.url\}`|\b(\w+)\s*\+\s*\w+\.url\b/g

/** What this middleware puts in front of addresses. */
export const beginningsPut = (tracer: Tracing, one: Located<'function'>): string[] =>
  Array.from(sourceOf(tracer, one).matchAll(putsAnew), ([, said = '']) => [...said.matchAll(putsBefore)])
    .flat()
    .map(([, name, other]) => plainTextOf(tracer.evaluate({ is: 'name', name: (name ?? other)! }, one.scope)))
    .filter((said) => said !== undefined)
