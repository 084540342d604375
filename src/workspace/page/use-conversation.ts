/*
 * Sets up one conversation about one document: useChatSession keeps the messages, useAiChatHost
 * does the assistant's work, and both share the revision tracker in `spec`. A stored conversation
 * is handed to restore, which puts its revisions, diffs and plans back. Prompts from other screens
 * wait in the troubleshoot store until the session is initialized. What comes back is the host,
 * the props for the chat pane and the current task.
 */
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { useShallow } from 'zustand/react/shallow'
import { planProgress } from '../../assistant/plan-progress'
import { useAiChatHost } from '../../assistant/use-ai-chat-host'
import { newId } from '../../base/id'
import { chatEndpoints } from '../../chat/chat-endpoints'
import type { AiChatProps } from '../../chat/chat-pane'
import type { ChatMessage, ChatSession } from '../../chat/model/chat-session'
import { appliedDiffs } from '../../chat/model/document-revisions'
import { shownMessages } from '../../chat/shown-messages'
import { useChatSession } from '../../chat/use-chat-session'
import type { TabActions } from '../../debugger/tabs/use-workspace-tabs'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { changeText } from '../../documents/active-document/edit-document'
import { trackSpecRevision } from '../../documents/active-document/spec-revision'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18n } from '../../locales/i18n'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import type { SpecPreview } from './use-spec-preview'

interface ConversationOptions {
  documentId: string
  conversationId: string
  /** Another tool is in front. */
  isCovered: boolean
  preview: SpecPreview
  tabs: TabActions
}

/** Joins the assistant to the document, to the stored conversation and to the preview. */
export function useConversation({
  documentId,
  conversationId,
  isCovered,
  preview,
  tabs,
}: ConversationOptions) {
  const { t } = useTranslation()
  const navigate = useNavigate()
  // Without an argument it reads the store at the time of the call, which suits callbacks;
  // selectors pass in their own state.
  const documentOf = (state = useDocumentStore.getState()) =>
    state.documents.find(({ id }) => id === documentId)
  // The selector builds a new object on each call, so it needs the shallow comparison to count as
  // unchanged. Edits of the text then cause no new render here.
  const { name = '', path = null } = useDocumentStore(
    useShallow((state) => {
      const document = documentOf(state)
      return { name: document?.name, path: document?.path }
    }),
  )
  const hasDocument = useDocumentStore((state) => documentOf(state) !== undefined)
  const parsedDoc = useActiveSpec((spec) => spec.document)

  // Made once and kept. `current` is a getter on the store, so code that runs later sees the
  // newest text and not that of some render. Both parts stay bound to the documentId of the first
  // render.
  const [spec] = useState(() => {
    const specRef = {
      get current() {
        return documentOf()?.value ?? ''
      },
    }
    return { specRef, revision: trackSpecRevision(() => specRef.current) }
  })

  const session = useChatSession({
    conversationId,
    initialMessages: () => [greeting(hasDocument ? 'workspace.welcomeReady' : 'workspace.welcomeGlobal')],
    // Reads the tracker when called. An empty list of revisions is left out, and restore puts []
    // in its place.
    describeDocument() {
      const { version, fingerprint } = spec.revision.specRevision
      const revisions = spec.revision.revisionsRef.current
      return {
        specVersion: version,
        specFingerprint: fingerprint,
        ...(revisions.length > 0 && { revisions }),
      }
    },
    // restore uses `host`, which is only assigned further down, so this callback must not run
    // during the useChatSession call itself.
    onRestore: (stored) => restore(stored),
  })
  const host = useAiChatHost({
    ...{ documentId, conversationId, parsedDoc, session, preview, tabs },
    ...spec,
    documentName: fileNameOf(name, path),
    documentPath: path,
    setSpecValue: (text) => changeText(documentId, () => text),
  })

  // With nothing stored, only the capabilities are loaded, and only for a document that exists; a
  // failure there is swallowed. Otherwise the revisions are committed before the diffs derived
  // from them are restored, and plans are looked for in the assistant's messages alone.
  async function restore(stored: ChatSession | null) {
    if (!stored) return hasDocument ? host.loadCapabilities('mount').catch(() => {}) : undefined
    const { specVersion: version, specFingerprint: fingerprint, revisions = [], messages } = stored
    spec.revision.commitRevision({ version, fingerprint, revisions })
    host.restoreDiffs(appliedDiffs(revisions))
    host.scenarioFlow.restorePlans(messages.filter(({ role }) => role === 'assistant'))
  }

  // What other screens ask the assistant. It has to know the conversation first.
  const { prompt, promptNonce } = useTroubleshootStore()
  // As an effect event it sees the newest isCovered, host and promptNonce, though the effect below
  // depends on none of them.
  const sendPrompt = useEffectEvent((text: string) => {
    if (isCovered) void navigate('/spec')
    useTroubleshootStore.getState().setOpen(true)
    preview.setContextOpen(true)
    host.handleChatSend(text)
    useTroubleshootStore.getState().consumePrompt(promptNonce)
  })
  useEffect(() => {
    if (prompt !== null && !session.initializing) sendPrompt(prompt)
  }, [prompt, session.initializing])

  const isBusy = host.chatLoading || host.scenarioFlow.busy
  // The cleanup resets the flag, or other screens would still see a busy assistant after this one
  // is gone.
  useEffect(() => {
    useTroubleshootStore.setState({ isBusy: host.chatLoading })
    return () => useTroubleshootStore.setState({ isBusy: false })
  }, [host.chatLoading])

  const { chatMessages, initializing, workingTask, setWorkingTask } = session
  const endpoints = useMemo(() => chatEndpoints(parsedDoc), [parsedDoc])
  // The start time is passed on only while the chat or a scenario is busy.
  const aiChat: Omit<AiChatProps, 'headerLeading'> = {
    initializing,
    endpoints,
    messages: shownMessages(chatMessages, t, isBusy ? host.chatStartTime.current : undefined),
    progress: planProgress(host, parsedDoc),
  }
  return { host, aiChat, task: workingTask, onClearTask: () => setWorkingTask(undefined) }
}

const greeting = (greetingKey: string): ChatMessage => ({
  id: newId(),
  role: 'assistant',
  greetingKey,
  content: i18n.t(greetingKey),
  cards: [],
  timestamp: Date.now() - 5000,
})

/** Under which name the document is, or would be, on the disk. */
function fileNameOf(name: string, path: string | null): string {
  if (path) return path.split(/[/\\]/).at(-1)!
  return /\.(ya?ml|json)$/i.test(name) ? name : `${name}.yaml`
}
