import type { RefObject } from 'react'
import type { ChatMessage } from '../chat/model/chat-session'
import type { AppliedDiff } from '../chat/model/document-revisions'
import type { PlannedEndpoint } from '../chat/plan-progress'
import type { ChatSessionState } from '../chat/use-chat-session'
import type { TabActions } from '../debugger/tabs/use-workspace-tabs'
import type { SpecRevisionTracker } from '../documents/active-document/spec-revision'
import { i18n } from '../locales/i18n'
import type { OpenApiDocument } from '../openapi/document'
import { showErrorToast } from '../ui-kit/app-toaster'
import type { AssistantStage } from './assistant-stage'

/** What the assistant gets of the page: the document, the conversation about it, and the views beside it. */
export interface AiChatHostOptions {
  /** "global-chat" stands for both while no document is open. */
  documentId: string
  conversationId: string
  documentName: string
  documentPath: string | null
  /** The document's text as it stands at any moment; `flushEdits` adds what is just being typed. */
  specRef: { readonly current: string }
  setSpecValue: (text: string) => void
  parsedDoc: OpenApiDocument | null
  revision: SpecRevisionTracker
  session: ChatSessionState
  preview: AssistantStage
  tabs: TabActions
}

/** What the page needs of the assistant. */
export interface AiChatHost {
  /** A request is under way. */
  chatLoading: boolean
  /** When it began. */
  chatStartTime: RefObject<number>
  aiStatus: string
  aiError: string
  plan: PlannedEndpoint[]
  /** Proposals and questions that the user has not answered, by card. */
  pendingPatches: RefObject<ReadonlyMap<string, unknown>>
  questions: RefObject<ReadonlyMap<string, unknown>>
  lastRequest: RefObject<string>
  scenarioFlow: { busy: boolean; restorePlans: (assistantMessages: ChatMessage[]) => void }
  /** The applied changes of a stored conversation, by card. */
  restoreDiffs: (diffs: Map<string, AppliedDiff>) => void
  /** Begins a conversation with what the assistant can do for this document. */
  loadCapabilities: (reason: 'mount' | 'refresh') => Promise<void>
  /** Sends a message now, after the running request or instead of it, as the user prefers. */
  handleChatSend: (text: string) => void
  /** Sends a message at once. */
  runAI: (text: string) => void
  stopDesign: () => void
  handleApplyPatch: (cardId: string) => void
  /** Takes back the change that the preview shows. */
  handleRevertDiff: () => void
}

const nobody = () => showErrorToast(i18n.t('workspace.standIn.assistant'), undefined, 'assistant')

const idleHost: AiChatHost = {
  chatLoading: false,
  chatStartTime: { current: 0 },
  aiStatus: '',
  aiError: '',
  plan: [],
  pendingPatches: { current: new Map() },
  questions: { current: new Map() },
  lastRequest: { current: '' },
  scenarioFlow: { busy: false, restorePlans() {} },
  restoreDiffs() {},
  async loadCapabilities() {},
  handleChatSend: nobody,
  runAI: nobody,
  stopDesign() {},
  handleApplyPatch: nobody,
  handleRevertDiff: nobody,
}

/** Holds the place of the assistant: it does nothing on its own, and says so when it is asked. */
export function useAiChatHost(_options: AiChatHostOptions): AiChatHost {
  return idleHost
}
