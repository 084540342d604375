/*
 * Learns media types from the names of sent files and from header calls. `sendsFile` records a
 * reply at once, while `noteHeaders` just sets the media type of the contract.
 */
import type { Contract } from '../../program/contract'
import type { Native } from '../../program/natives'
import { membersOf, oneOf, plainTextOf, textOf, unknown, type Value } from '../../program/values'
import { binary, string } from '../../types/basics'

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

/** `res.sendFile(path.resolve('public/index.html'))` tells what it sends by the name of the file. */
export const sendsFile: Native = ({ tracer, args: [path] }) => {
  // `public/index.html` ends in `html` and gives a string as `text/html`; a missing or unlisted
  // ending gives binary data.
  const [, ending = ''] = /\.(\w+)$/.exec(textOf(oneOf(path)) ?? '') ?? []
  const mediaType = types[ending.toLowerCase()] ?? 'application/octet-stream'
  tracer.contract.reply({ schema: mediaType.startsWith('text/') ? string : binary, mediaType })
  return unknown
}

/** `res.set('Content-Type', 'text/csv')`, `res.set({ 'Content-Type': 'text/csv' })`, `res.type('text/csv')` */
export function noteHeaders(contract: Contract, args: readonly Value[]): void {
  const pairs = args.flatMap((one) =>
    [...membersOf(one)].map(([name, value]): [string, string] => [name, textOf(value) ?? '']),
  )
  // Two texts are a header and its value. One alone is a type: `.json` is looked up without its
  // dot, `text/csv` stays as it is, and another word becomes empty and is skipped below.
  const [name, value] = args.map(plainTextOf)
  if (name && value) pairs.push([name, value])
  else if (name)
    pairs.push(['content-type', types[name.replace('.', '')] ?? (name.includes('/') ? name : '')])
  for (const [one, type] of pairs) {
    if (type && one.toLowerCase() === 'content-type') contract.mediaType = type.split(';')[0]!.trim()
  }
}
