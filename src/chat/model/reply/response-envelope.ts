import { extractModelJson } from '../../../ai/model/model-json'
import { clipped } from '../../../base/clipped'
import { isFilled, isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import type { EndpointLocation } from '../../../openapi/move-operation'
import type { ModelCard } from '../cards'
import { mergeEndpointPlans, readPlan } from './endpoint-plan'
import { normalizeCard } from './normalize-card'
import { type ReadRef, readRef } from './read-action-button'

export interface ToolCall {
  /** The id of a tool, such as "spec.getOperation"; whether there is one, only the harness knows. */
  tool: string
  args: JsonObject
}

/** What a model answers with. */
export interface ResponseEnvelope {
  message: string
  cards: ModelCard[]
  /** The endpoints that are to be designed. */
  plan: EndpointLocation[]
  toolCalls?: ToolCall[]
  /** What the model wants to do once the user has confirmed an action. */
  next?: string
  /** What was left out, in words for the model. */
  dropped?: string[]
}

const mostCards = 20
const mostToolCalls = 6
const toolId = /^[a-z][a-z\d]{0,30}(?:\.[\w-]{1,32}){1,4}$/i

/** Reads a reply. What doesn't fit is left out; fails, with a sentence for the model, when nothing is left. */
export function parseResponseEnvelope(text: string, refOf?: ReadRef): ResponseEnvelope {
  const reply = extractModelJson(text)
  if (!isRecord(reply)) throw new Error('The model returned an invalid response envelope.')
  const message = typeof reply.message === 'string' ? reply.message.trim() : ''
  const written = listOf(reply.cards)
  const read = written.slice(0, mostCards).map((card) => normalizeCard(card, refOf))
  const cards = read.filter((card) => card !== undefined)
  const toolCalls = listOf(reply.toolCalls).slice(0, mostToolCalls).flatMap(readToolCall)
  if (!message && cards.length === 0 && toolCalls.length === 0) {
    throw new Error('The model returned an empty response.')
  }
  const dropped = [
    ...read.flatMap((card, index) => faultOf(written[index], card, refOf)),
    ...(written.length > mostCards ? [`every card after the first ${mostCards}`] : []),
    ...(listOf(reply.toolCalls).length > toolCalls.length
      ? [`a tool call; at most ${mostToolCalls}, each with the id of a listed tool`]
      : []),
  ]
  return {
    message,
    cards,
    plan: mergeEndpointPlans(readPlan(reply.plan)),
    ...(toolCalls.length > 0 && { toolCalls }),
    ...(isFilled(reply.next) && { next: clipped(reply.next.trim(), 500) }),
    ...(dropped.length > 0 && { dropped }),
  }
}

/** What the user would not see of a card. */
function faultOf(written: unknown, card: ModelCard | undefined, refOf: ReadRef = readRef): string[] {
  const { type, title, actions, ref } = recordOf(written)
  const name = `${JSON.stringify(type)}${isFilled(title) ? ` "${title}"` : ''}`
  const isLost = isFilled(ref) && refOf(ref) === undefined
  if (!card)
    return [`the card ${name}${isLost ? `, whose "ref" ${JSON.stringify(ref)} names no operation` : ''}`]
  const isShort = card.type === 'action' && card.actions.length < listOf(actions).length
  return isShort ? [`a button of the card ${name}`] : []
}

function readToolCall(call: unknown): ToolCall[] {
  if (!isRecord(call)) return []
  // As functions are called, and under the names that services want for them.
  const { tool: name = call.name, args = call.arguments } = call
  if (typeof name !== 'string') return []
  const tool = name.includes('.') ? name.trim() : name.trim().replace('_', '.')
  return toolId.test(tool) ? [{ tool, args: isRecord(args) ? args : {} }] : []
}
