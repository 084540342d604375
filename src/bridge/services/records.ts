import { field, operationsOver } from '../invoker'
import type { Line } from '../line'

export interface RecordsRequests {
  /** True for the one page that may work with what the user has made. */
  'records:work-here': (ask: { patienceMs: number }) => boolean
  /** Answers when no other page works any more. */
  'records:take-over': () => void
}

export interface RecordsEvents {
  /** Another page wants to go on here: this one writes what is pending and stops. */
  'records:give-way': undefined
}

export function recordsApi(line: Line) {
  const { invoker, subscriber } = operationsOver<RecordsRequests, RecordsEvents>(line)
  return {
    workHere: invoker('records:work-here', field('patienceMs')<number>),
    takeOver: invoker('records:take-over'),
    onGiveWay: subscriber('records:give-way'),
  }
}
