/*
 * Holds the decisions for one project in a store and writes them through to its 'decided' record.
 * openTriage fills the store from that record; later changes go through decide, which updates the
 * store first and then keeps all of it under the root found there. So openTriage has to run before
 * any change, or the decisions are kept under the initial empty root.
 */
import { create } from 'zustand'
import { sameValue } from '../../openapi/text/same-value'
import type { AgentReportResult } from '../model/agent-report'
import type { Disposition, ReviewDecisions } from './decisions'
import { joinLate, keepReviewRecord, readReviewRecord } from './review-records'

interface Triage extends ReviewDecisions {
  root: string
}

const nothing: ReviewDecisions = { chosen: [], dispositions: {}, reports: [], given: {} }

/** What the user has decided of the findings on view. */
export const useTriage = create<Triage>()(() => ({ root: '', ...nothing }))

/**
 * The fallback has all four fields, so opening a project without a record also clears what the
 * former one left in the store.
 */
const decisionsOf = (root: string) => (readReviewRecord(root, 'decided') ?? nothing) as ReviewDecisions

export const openTriage = (root: string): void => useTriage.setState({ root, ...decisionsOf(root) })

// For the same finding the known disposition wins, as it is spread last. Late choices are dropped,
// so nothing gets selected for an agent behind the user's back.
joinLate<ReviewDecisions>('decided', (known, late) => ({
  chosen: known.chosen,
  dispositions: { ...late.dispositions, ...known.dispositions },
  reports: withReports(late.reports, known.reports),
  given: { ...late.given, ...known.given },
}))

/** What goes to an agent counts as confirmed. */
export function dispositionsIn(root: string): (id: string) => Disposition {
  const { chosen, dispositions } = decisionsOf(root)
  return (id) => dispositions[id] ?? (chosen.includes(id) ? 'confirmed' : 'pending')
}

function decide(change: Partial<ReviewDecisions>): void {
  useTriage.setState(change)
  const { root, ...decisions } = useTriage.getState()
  keepReviewRecord(root, 'decided', undefined, decisions)
}

/** Which findings go to the agent. */
export const choose = (chosen: string[]): void => decide({ chosen })

export function setChosen(id: string, isChosen: boolean): void {
  const others = useTriage.getState().chosen.filter((other) => other !== id)
  choose(isChosen ? [...others, id] : others)
}

export function judge(id: string, disposition: Disposition): void {
  const { chosen, dispositions } = useTriage.getState()
  // A dismissed finding also leaves the choice, in the same write.
  decide({
    dispositions: { ...dispositions, [id]: disposition },
    chosen: disposition === 'dismissed' ? chosen.filter((other) => other !== id) : chosen,
  })
}

const mostGiven = 20

/** Notes what an agent was given: its report will speak of these findings, whatever happens to them meanwhile. */
export function noteGiven(revision: string, findings: readonly { id: string }[]): void {
  const { given } = useTriage.getState()
  const { [revision]: known = [], ...others } = given
  const ids = [...new Set([...known, ...findings.map(({ id }) => id)])]
  if (ids.length === known.length) return
  // Keeps the last 19 of the others, so with this revision, added at the end, there are at most
  // 20.
  const last = Object.entries(others).slice(1 - mostGiven)
  decide({ given: { ...Object.fromEntries(last), [revision]: ids } })
}

export const addReports = (reports: readonly AgentReportResult[]): void =>
  decide({ reports: withReports(useTriage.getState().reports, reports) })

function withReports(known: readonly AgentReportResult[], reports: readonly AgentReportResult[]) {
  return [...known, ...reports.filter((report) => !known.some((one) => sameValue(one, report)))]
}
