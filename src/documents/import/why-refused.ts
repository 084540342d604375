import { type ParseError, parse } from 'jsonc-parser'
import { isRecord } from '../../base/record'
import { longestSource } from './convert-import'

/** Why a file can't be imported, and what would work, as the texts "import.refused.…" say it. */
export interface Refusal {
  kind:
    | 'folder'
    | 'archive'
    | 'cutOff'
    | 'json'
    | 'oldCollection'
    | 'backup'
    | 'globals'
    | 'webPage'
    | 'proto'
    | 'graphql'
    | 'limit'
  values?: Record<string, number>
}

/** Documents have no limit. */
export const tooLarge: Refusal = { kind: 'limit', values: { limit: longestSource / 1_000_000 } }

/** What a text is that is none of the formats we know; undefined when nobody can tell. */
export function whyRefused(text: string): Refusal | undefined {
  if (text.startsWith('PK\u0003\u0004') || text.startsWith('\u001f')) return { kind: 'archive' }
  if (/^\s*(?:<!doctype html|<html)/i.test(text)) return { kind: 'webPage' }
  if (/^\s*(?:syntax\s*=\s*["']proto\d["']|package [\w.]+;|message \w+\s*\{|service \w+\s*\{)/m.test(text)) {
    return { kind: 'proto' }
  }
  if (
    /^(?:extend )?(?:schema|type \w+|interface \w+|input \w+|enum \w+|union \w+)\b[^{}\n]*[{=]/m.test(text)
  ) {
    return { kind: 'graphql' }
  }
  if (!/^\s*[[{]/.test(text)) return undefined
  const errors: ParseError[] = []
  const value: unknown = parse(text, errors)
  const [first] = errors
  if (first) {
    const lines = text.slice(0, first.offset).split('\n')
    const isCutOff = text.slice(first.offset).trim() === ''
    return isCutOff
      ? { kind: 'cutOff', values: { line: lines.length } }
      : { kind: 'json', values: { line: lines.length, column: lines.at(-1)!.length + 1 } }
  }
  if (!isRecord(value)) return undefined
  if (Array.isArray(value.collections)) return { kind: 'backup' }
  if (value._postman_variable_scope === 'globals') return { kind: 'globals' }
  return Array.isArray(value.requests) && Array.isArray(value.order) ? { kind: 'oldCollection' } : undefined
}
