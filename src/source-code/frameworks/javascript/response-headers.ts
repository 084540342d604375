import type { Contract } from '../../program/contract'
import { membersOf, plainTextOf, textOf, type Value } from '../../program/values'

/** `res.set('Content-Type', 'text/csv')`, `res.set({ 'Content-Type': 'text/csv' })`, `res.type('text/csv')` */
export function noteHeaders(contract: Contract, args: readonly Value[]): void {
  const pairs = args.flatMap((one) =>
    [...membersOf(one)].map(([name, value]): [string, string] => [name, textOf(value) ?? '']),
  )
  const [name, value] = args.map(plainTextOf)
  if (name && value) pairs.push([name, value])
  else if (name?.includes('/')) pairs.push(['content-type', name])
  for (const [one, type] of pairs) {
    if (one.toLowerCase() === 'content-type') contract.mediaType = type.split(';')[0]!.trim()
  }
}
