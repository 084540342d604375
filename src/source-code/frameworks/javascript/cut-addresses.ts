import { pathOfPattern } from '../../program/pattern-path'

// Whoever stands before all routes may take off what every address has to begin with: `req.url = rest`.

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

/** The beginning that this code takes off, if it sends away whoever comes without it. */
export function beginningCut(source: string): string | undefined {
  if (!rewrites.test(source)) return undefined
  const plain = startRefused.exec(source)?.[1]
  if (plain) return plain
  const pattern = refusesOthers.test(source) ? beforeRest.exec(source)?.[1] : undefined
  const path = pattern && pathOfPattern(`/^${pattern}$/`)
  const number = onlyNumber.exec(source)?.[1]
  return path && number ? path.replace(/:\w+\(\\d[+*]?\)/, number) : path
}
