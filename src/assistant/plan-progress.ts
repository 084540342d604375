import { isImplemented } from '../chat/model/reply/endpoint-plan'
import type { PlanProgress } from '../chat/plan-progress'
import type { OpenApiDocument } from '../openapi/document'
import type { AiChatHost } from './use-ai-chat-host'

/** What the conversation shows of the assistant's work. */
export const planProgress = (host: AiChatHost, document: OpenApiDocument | null): PlanProgress => ({
  busy: host.chatLoading || host.scenarioFlow.busy,
  chatLoading: host.chatLoading,
  status: host.aiStatus,
  error: host.aiError,
  plan: host.plan.map((endpoint) => ({ ...endpoint, done: isImplemented(document, endpoint) })),
  hasPending: host.pendingPatches.current.size > 0,
  hasQuestions: host.questions.current.size > 0,
  hasLastRequest: host.lastRequest.current !== '',
  onPause: host.stopDesign,
  onRegenerate: () =>
    host.handleChatSend(
      'Regenerate the pending proposal against the current document. Correct the rejected structural issues and preserve my manual edits.',
    ),
  onContinue: () => host.runAI('Review the current API plan and continue with the next missing step.'),
  onRetry: () => host.runAI(host.lastRequest.current),
})
