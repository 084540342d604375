import type { CardHandlers } from '../chat/cards/card-actions'
import type { Conversation } from '../chat/conversation/conversation'
import type { SemanticButton } from '../chat/model/action-buttons'
import type { ChatMessage } from '../chat/model/chat-session'
import type { ScenarioFailure } from '../chat/model/scenario-failure'
import { i18n } from '../locales/i18n'
import type { ScenarioDefinition } from '../scenario/model/plan/scenario-plan'
import type { Stage } from './stage'

/** The test scenarios of a conversation: planned with the model, run here. What goes on is work of kind "scenario". */
export interface ScenarioFlow {
  /** Does what the user asks for on a card of a scenario. For a proposed mend of a plan there is `applyScenarioFix`. */
  onCard: CardHandlers
  /** Takes up the plans and reports of a stored conversation. */
  restore: (messages: readonly ChatMessage[]) => void
  /** Forgets them with the conversation. */
  forget: () => void
  /** The plan that a message means which names none. */
  latestPlanCardId: () => string | undefined
  planOf: (planCardId: string) => ScenarioDefinition | undefined
  /** Hands out the latest report, in a language that the user chooses where none is named; false when there is none. */
  exportReport: (language?: string) => boolean
  /** How to run the tests in continuous integration. */
  openCiGuide: (provider?: SemanticButton['provider']) => void
  planScenario: (goal?: string, refs?: readonly string[]) => void
  /** A test of one operation, "GET /pets". */
  planSingle: (ref: string) => void
  refinePlan: (planCardId: string, instruction: string) => Promise<{ ok: boolean; name?: string }>
  /** Answers whether the text was one for the latest plan. */
  handleChatInstruction: (text: string) => Promise<boolean>
  run: (planCardId: string) => void
}

/** What scenarios need of the assistant; whatever else they need stands in the conversation. */
export interface ScenarioParts {
  stage: Stage
  /** Lets the assistant find out why a step has failed. */
  debug: (failure: ScenarioFailure) => void
}

/** Holds the place: there are no plans yet, and whoever asks for one is told so. */
export function createScenarioFlow({ append }: Conversation, _: ScenarioParts): ScenarioFlow {
  const nothing = () => undefined
  const notYet = () => append(i18n.t('workspace.standIn.scenarios'))
  return {
    ...{ onCard: {}, restore: nothing, forget: nothing },
    ...{ latestPlanCardId: nothing, planOf: nothing, exportReport: () => false },
    ...{ planScenario: notYet, planSingle: notYet, run: notYet, openCiGuide: notYet },
    refinePlan: async () => ({ ok: false }),
    handleChatInstruction: async () => false,
  }
}
