import { clipped } from '../../base/clipped'
import { publicPart } from '../../openapi/secrets/document'
import type { ActionButton } from './action-buttons'
import type { ModelCard, PatchOp } from './cards'
import type { WorkingTask } from './chat-session'
import { longestTurn } from './conversation-memory'

// What the assistant remembers of its own replies, and of what became of them.

const clip = (text: string, limit: number): string => clipped(text.trim(), limit)

const mostOps = 8

function opsDigest(ops: readonly PatchOp[], hasValues = false): string {
  const lines = ops.slice(0, mostOps).map(({ op, path, value }) => {
    const place = path.join('/').replace(/\/{2,}/g, '/') || '(root)'
    const shown = hasValues && op !== 'remove' && value !== undefined && path.length >= 3
    return `${op} ${place}${shown ? ` = ${clip(jsonOf(publicPart(value)), 900)}` : ''}`
  })
  if (ops.length > mostOps) lines.push(`+${ops.length - mostOps} more`)
  return lines.join('; ')
}

function jsonOf(value: unknown): string {
  try {
    return JSON.stringify(value) ?? '[unserializable]'
  } catch {
    return '[unserializable]'
  }
}

// The values stand where the change was proposed.

export const appliedDigest = (ops: readonly PatchOp[]): string => `[applied] ${opsDigest(ops)}`
export const rejectedDigest = (ops: readonly PatchOp[]): string => `[rejected] ${opsDigest(ops)}`
export const revertedDigest = (ops: readonly PatchOp[]): string => `[reverted] ${opsDigest(ops)}`

export interface DigestedReply {
  message: string
  cards: readonly ModelCard[]
  workingTask?: WorkingTask
}

export function turnDigest({ message, cards, workingTask }: DigestedReply): string {
  const lines = [clip(message, 700), workingTask && taskLine(workingTask), ...cards.map(cardLine)]
  return clip(lines.filter(Boolean).join('\n'), longestTurn)
}

const taskLine = ({ mode, type, target, intent }: WorkingTask): string =>
  `[task] ${mode} ${type}${target ? ` ${target}` : ''}${intent ? ` — ${clip(intent, 350)}` : ''}`

const buttonName = (button: ActionButton): string => ('route' in button ? button.route : button.action)

function cardLine(card: ModelCard): string | undefined {
  switch (card.type) {
    case 'patch':
      return `[patch] ${card.summary} :: ${opsDigest(card.ops, true)}`
    case 'question': {
      const options = card.options.slice(0, 6).map(({ label, value }) => `${label}=${value}`)
      return `[question] ${card.question} Options: ${options.join(' | ')}`
    }
    case 'validation':
      return `[validation] ${clip(card.checks.map(({ status, message }) => `${status}: ${message}`).join('; '), 700)}`
    case 'action':
      return `[actions] ${card.title} (${card.actions.map(buttonName).join(', ')})`
    case 'summary':
      return `[summary] ${card.items.map(({ action, target }) => `${action} ${target}`).join('; ')}`
    case 'scenario-fix':
      return `[scenario-fix] ${card.summary} :: ${clip(card.instruction, 500)}`
    case 'data-table':
      return undefined
  }
}
