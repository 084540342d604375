import type { Contract } from '../../program/contract'
import { membersOf, plainTextOf, textOf, type Value } from '../../program/values'

/** What `res.type('json')` calls them. */
const types: Record<string, string> = {
  json: 'application/json',
  text: 'text/plain',
  txt: 'text/plain',
  html: 'text/html',
  csv: 'text/csv',
  xml: 'application/xml',
  pdf: 'application/pdf',
}

/** `res.set('Content-Type', 'text/csv')`, `res.set({ 'Content-Type': 'text/csv' })`, `res.type('text/csv')` */
export function noteHeaders(contract: Contract, args: readonly Value[]): void {
  const pairs = args.flatMap((one) =>
    [...membersOf(one)].map(([name, value]): [string, string] => [name, textOf(value) ?? '']),
  )
  const [name, value] = args.map(plainTextOf)
  if (name && value) pairs.push([name, value])
  else if (name)
    pairs.push(['content-type', types[name.replace('.', '')] ?? (name.includes('/') ? name : '')])
  for (const [one, type] of pairs) {
    if (type && one.toLowerCase() === 'content-type') contract.mediaType = type.split(';')[0]!.trim()
  }
}
