import { create } from 'zustand'
import type { AgentReportResult } from '../model/agent-report'
import { chosenAt, type Disposition, type ReviewDecisions, readDecisions, storeDecisions } from './decisions'

interface Triage extends ReviewDecisions {
  /** The review that the decisions belong to. */
  key: string
}

/** What the user has decided of the findings on view. */
export const useTriage = create<Triage>()(() => ({ key: '', chosen: [], dispositions: {}, reports: [] }))

export function openTriage(key: string): void {
  if (key !== useTriage.getState().key) useTriage.setState({ key, ...readDecisions(key) })
}

function decide(change: Partial<ReviewDecisions>): void {
  useTriage.setState(change)
  const { key, chosen, dispositions, reports } = useTriage.getState()
  storeDecisions(key, { chosen, dispositions, reports })
}

/** Which findings go to the agent. */
export const choose = (chosen: string[]): void => decide({ chosen })

export function setChosen(id: string, isChosen: boolean): void {
  const others = useTriage.getState().chosen.filter((other) => other !== id)
  choose(isChosen ? [...others, id] : others)
}

export function judge(id: string, disposition: Disposition): void {
  const { chosen, dispositions } = useTriage.getState()
  decide({
    dispositions: { ...dispositions, [id]: disposition },
    chosen: disposition === 'dismissed' ? chosen.filter((other) => other !== id) : chosen,
  })
}

/** The findings that an agent was given with an earlier state of the code: its repairs have changed that. */
export const givenWith = (revision: string): string[] => chosenAt(useTriage.getState().key, revision)

export const keepReports = (reports: AgentReportResult[]): void => decide({ reports })
