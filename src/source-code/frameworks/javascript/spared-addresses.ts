import type { Tracing } from '../../program/natives'
import { itemsOf, type Located, plainTextOf } from '../../program/values'

// `if (open.includes(request.path)) return true`: a guard of all may name the addresses that it lets pass.

const asksList =
  /(?:\b(?:const|let)\s+(\w+)\s*=\s*|\bif\s*\(\s*)(?:this\.)?(\w+)\??\.(?:includes|has)\(\s*\w+\??\.(?:path|url|originalUrl)\s*\)\s*(\)\s*\{?\s*return true\b)?/g

/** @param guard the code that looks at requests */
export function spares(tracer: Tracing, guard: string, { module }: Located<'type'>, path: string): boolean {
  return [...guard.matchAll(asksList)].some(([, answer, name = '', isAnswered]) => {
    const isUsed =
      answer && new RegExp(`\\bif\\s*\\(\\s*${answer}\\s*\\)\\s*\\{?\\s*return true\\b`).test(guard)
    if (!isAnswered && !isUsed) return false
    const here = new RegExp(`\\b${name}\\b[^=;]*=\\s*(?:new Set\\w*\\()?\\[([^\\]]*)\\]`).exec(guard)?.[1]
    const all =
      here === undefined
        ? itemsOf(tracer.names.find(module, name, 'value')).map(plainTextOf)
        : Array.from(here.matchAll(/(['"`])(\/[^'"`]*)\1/g), ([, , one]) => one)
    return all.some((one) => one?.toLowerCase() === path.toLowerCase())
  })
}
