export interface PlannedEndpoint {
  method: string
  path: string
}

/** How far the assistant has come, and how the user can push it on. */
export interface PlanProgress {
  busy: boolean
  chatLoading: boolean
  status: string
  error: string
  plan: (PlannedEndpoint & { done: boolean })[]
  hasPending: boolean
  hasQuestions: boolean
  hasLastRequest: boolean
  onPause: () => void
  onRegenerate: () => void
  onContinue: () => void
  onRetry: () => void
}
