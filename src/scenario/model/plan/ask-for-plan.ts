import type { AiChatClient } from '../../../ai/model/chat-client'
import type { CompletionMessage } from '../../../ai/model/completion'
import { languageDirective } from '../../../ai/model/language-rule'
import { startOf } from '../../../base/clipped'
import { isFilled, type JsonObject } from '../../../base/record'
import type { Translate } from '../../../request/model/translate'
import { parseScenarioPlan } from './parse-plan'
import { scenarioPrompt, scenarioRepairInstruction } from './plan-prompt'
import { type PlanTable, tableInShort } from './plan-tables'

export interface ScenarioPlanRequest {
  /** The inventory of the document. */
  digest: string
  /** What a caller has to know of the operations that matter, in words. */
  operations?: string
  hasEndpoints: boolean
  /** What the scenario is for, or how it is to change. */
  goal?: string
  /** Endpoints as "METHOD /path", in the order in which they are to run. */
  refs?: string[]
  /** What is to change, with its data flow in words. */
  currentPlan?: JsonObject
  dataFlow?: string
  databaseContext?: string
  runtimeContext?: string
  /** Test data that the user keeps in the conversation. */
  tables?: readonly PlanTable[]
  /** The short code of a reply language. */
  language: string
  signal: AbortSignal
}

const patienceMs = 60_000
const longestGoal = 2000

const realRows =
  'Use these real rows only as evidence for realistic test values and data chains. Never invent tables or columns that are not listed, and never contradict the OpenAPI inventory.'

/** Asks for a new or changed plan: the model's text, which `parseScenarioPlan` reads. */
export function planScenario(
  client: AiChatClient,
  request: ScenarioPlanRequest,
  t: Translate,
): Promise<string> {
  const rule = languageDirective(request.language)
  return client.inTask((task) =>
    task.requestWithRepair(
      messagesOf(request, rule),
      (reply) => {
        parseScenarioPlan(reply, t, request.tables)
        return reply
      },
      scenarioRepairInstruction + rule,
      request.signal,
      patienceMs,
    ),
  )
}

function messagesOf(request: ScenarioPlanRequest, rule: string): CompletionMessage[] {
  const { hasEndpoints, refs, currentPlan, dataFlow, goal, digest, databaseContext, runtimeContext } = request
  const { tables, operations } = request
  const context = [
    operations && `OPERATIONS IN DETAIL (from the API's document):\n\n${operations}`,
    databaseContext && `${databaseContext}\n\n${realRows}`,
    runtimeContext,
  ]
  const ask = {
    today: new Date().toISOString().slice(0, 10),
    hasEndpoints,
    ...(refs?.length && { orderedRefs: refs }),
    ...(currentPlan && { currentPlan }),
    ...(dataFlow && { dataFlow }),
    ...(goal && { changeRequest: startOf(goal, longestGoal) }),
    ...(tables?.length && { tables: tables.map(tableInShort) }),
    inventory: digest,
  }
  return [
    { role: 'system', content: scenarioPrompt + rule },
    ...context.filter(isFilled).map((content) => ({ role: 'system' as const, content })),
    { role: 'user', content: JSON.stringify(ask) },
  ]
}
