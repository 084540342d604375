/*
 * Asks the host who is signed in and what is left of their allowances, and signs them out. Neither
 * request takes an argument.
 */
import type { Answer } from '../answers'
import { operationsOver } from '../invoker'
import type { Line } from '../line'

export interface AccountSummary {
  user: { displayName: string; email: string; avatarUrl?: string }
  credits: { name: string; remaining: number; allowance: number; resetsAt: string }
  /**
   * May be absent as a whole. Chat and review are counted apart but share one resetsAt.
   */
  tasks?: {
    name: string
    chat: { remaining: number; allowance: number }
    review: { remaining: number; allowance: number }
    resetsAt: string
  }
}

export interface AccountRequests {
  'account:summary': () => Answer<{ account: AccountSummary }>
  'account:sign-out': () => Answer
}

export function accountApi(line: Line) {
  const { invoker } = operationsOver<AccountRequests>(line)
  return { summary: invoker('account:summary'), signOut: invoker('account:sign-out') }
}
