import { clipped } from '../../base/clipped'
import { publicPart } from '../../openapi/secrets/document'
import type { ActionButton } from './action-buttons'
import type { CardOf, ModelCard, PatchOp } from './cards'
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

const cardLine = (card: ModelCard) => (lines[card.type] as (card: ModelCard) => string | null)(card)

/** What is remembered of each; null where the message says enough. */
const lines: { [Type in ModelCard['type']]: (card: CardOf<Type>) => string | null } = {
  patch: ({ summary, ops }) => `[patch] ${summary} :: ${opsDigest(ops, true)}`,
  question({ question, options }) {
    const offered = options.slice(0, 6).map(({ label, value }) => `${label}=${value}`)
    return `[question] ${question} Options: ${offered.join(' | ')}`
  },
  validation({ checks }) {
    return `[validation] ${clip(checks.map(({ status, message }) => `${status}: ${message}`).join('; '), 700)}`
  },
  action: ({ title, actions }) => `[actions] ${title} (${actions.map(buttonName).join(', ')})`,
  summary: ({ items }) => `[summary] ${items.map(({ action, target }) => `${action} ${target}`).join('; ')}`,
  'scenario-fix': ({ summary, instruction }) => `[scenario-fix] ${summary} :: ${clip(instruction, 500)}`,
  'data-table': () => null,
}
