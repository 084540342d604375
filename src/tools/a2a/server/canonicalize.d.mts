import type { AgentCardFieldTable } from '../agent-card-fields'

export function canonicalizeA2ACard(card: unknown, schema: typeof AgentCardFieldTable): string
