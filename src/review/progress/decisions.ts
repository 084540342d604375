import type { AgentReportResult } from '../model/agent-report'

/** What the user thinks of a finding; without one it is open. */
export type Disposition = 'confirmed' | 'dismissed' | 'pending'

/** What a user has decided in the reviews of one project. Findings outlive the code around them. */
export interface ReviewDecisions {
  /** Ids of the findings that go to an agent. */
  chosen: string[]
  /** By the id of the finding. */
  dispositions: Record<string, Disposition>
  /** What agents have answered, the last at the end. */
  reports: AgentReportResult[]
  /** Ids of the findings that an agent was given, by the state of the code: its repairs change that. */
  given: Record<string, string[]>
}
