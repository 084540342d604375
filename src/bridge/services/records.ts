import type { Answer } from '../answers'
import { field, operationsOver } from '../invoker'
import type { Line } from '../line'

/** One thing that the user has made: a request, a design, an unsaved text. */
export interface KeptRecord {
  /** "<document>/<kind>", or "<document>/<kind>/<which>" where there are several. */
  key: string
  /** Absent for one that is to go. */
  value?: unknown
  /** "<page>.<count>": who wrote it, and how much before it. */
  revision: string
  /** The revision that it followed, when it was kept elsewhere meanwhile. */
  base?: string
}

export interface RecordsRequests {
  /** True for the one page that may work with what the user has made. */
  'records:work-here': (ask: { patienceMs: number }) => boolean
  /** Answers when no other page works any more. */
  'records:take-over': () => void
  /** The page has heard that it is to give way. One that sleeps hears nothing. */
  'records:giving-way': () => void
  /** Those of one document, or of all. `unread` counts those that can't be read now; they are kept. */
  'records:read': (ask: { kinds: readonly string[]; document?: string }) => Answer<{
    records: KeptRecord[]
    unread: number
  }>
  /** Answered once they are on the disk. */
  'records:write': (ask: { records: KeptRecord[] }) => Answer
  /** Writes what a browser has kept, but for the keys that another page has used since: `taken`. */
  'records:bring': (ask: { records: KeptRecord[] }) => Answer<{ taken: string[] }>
  /** Deletes for good what belongs to a removed document. Until then it comes back with its document. */
  'records:forget': (ask: { document: string }) => Answer
}

export interface RecordsEvents {
  /** Another page wants to go on here: this one writes what is pending and stops. */
  'records:give-way': undefined
}

export function recordsApi(line: Line) {
  const { invoker, subscriber } = operationsOver<RecordsRequests, RecordsEvents>(line)
  const givingWay = invoker('records:giving-way')
  const onGiveWay = subscriber('records:give-way')
  return {
    workHere: invoker('records:work-here', field('patienceMs')<number>),
    takeOver: invoker('records:take-over'),
    read: invoker('records:read', (kinds: readonly string[], document?: string) => ({ kinds, document })),
    write: unlessDown(line, invoker('records:write', field('records')<KeptRecord[]>)),
    bring: invoker('records:bring', field('records')<KeptRecord[]>),
    forget: invoker('records:forget', field('document')<string>),
    onGiveWay: (giveWay: () => unknown) =>
      onGiveWay(() => {
        void givingWay().catch(() => {})
        void giveWay()
      }),
  }
}

/** Fails as long as the line is down: what can wait in the browser must not wait in a page that may close. */
function unlessDown<Args extends unknown[], Result>(line: Line, ask: (...args: Args) => Promise<Result>) {
  return (...args: Args) =>
    new Promise<Result>((resolve, reject) => {
      const fail = () => reject(new Error('The connection to Korrindal is interrupted.'))
      if (line.isDown?.()) return fail()
      const stop = line.listen('line:changed', (isDown) => isDown && fail())
      ask(...args)
        .then(resolve, reject)
        .finally(stop)
    })
}
