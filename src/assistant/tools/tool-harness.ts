/*
 * Carries out the tool calls of one conversation and decides which of them must wait for the user.
 * A call comes in through execute: a reading tool runs at once, while another one is stored with a
 * card, and resolveConfirmation runs it later. Waiting calls and undos are shared by all harnesses
 * and found by confirmation id, whereas cards, trace and long results belong to one harness. The
 * caller collects cards and trace with takeCards and drainTrace, which empty them.
 */
import { textAsItLeaves } from '../../ai/create-chat-client'
import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { newId } from '../../base/id'
import type { JsonObject } from '../../base/record'
import type { HostCard } from '../../chat/model/cards'
import type { ToolCall } from '../../chat/model/reply/tool-call'
import { useDocumentStore } from '../../documents/use-document-store'
import { removed } from '../../openapi/secrets/stand-in'
import { sameValue } from '../../openapi/text/same-value'
import type { ConversationTools } from '../turn/conversation-tools'
import type { ToolCallOutcome } from '../turn/tool-rounds'
import { type AssistantTool, type ToolQuestion, type ToolResult, toolText, type Undo } from './assistant-tool'
import { createLongResults, resultText } from './long-results'
import { descriptionsOf, isForDescriptions, meantCall, offerTools } from './offered-tools'
import { runToolWithTimeout } from './run-tool'
import { readSpecOfTool } from './spec-of-tool'
import { findAssistantTool } from './tool-catalog'

/** A call that waits for the user's word. */
interface WaitingCall {
  documentId: string
  tool: AssistantTool
  args: JsonObject
  /** What its card says. */
  question?: ToolQuestion
  /** What it has read, word by word as the user sees it. */
  found?: string
  /** The user has turned to another document since. */
  isLeft?: true
}

/** Those of all conversations, by the id of their confirmation. */
const waiting = new Map<string, WaitingCall>()

/** How to take back what was done. It may hold secrets, and goes with the page. */
const undos = new Map<string, Undo>()

// Calls of the document that is being left are marked, and the mark is never removed. Going from
// "shop" to "other" and back therefore still makes a waiting call of "shop" fail.
useDocumentStore.subscribe(({ activeId }, before) => {
  if (activeId === before.activeId) return
  for (const call of waiting.values()) if (call.documentId === before.activeId) call.isLeft = true
})

/**
 * A document that is in the store must be the active one. An id that is not there counts as in
 * front only while no document is active.
 */
const isInFront = (documentId: string): boolean => {
  const { documents, activeId } = useDocumentStore.getState()
  return documents.some(({ id }) => id === documentId) ? activeId === documentId : activeId === null
}

/** In this order they stand before the reply. */
const cardOrder = ['client-code', 'sql', 'official-link', 'operation-list', 'tool-confirm']

const waitsForUser =
  'The host is showing the user a confirmation card for this action. Do not repeat this call, do not claim it is done, and give your final response now, with all else that the user asked for. If something of it can only be done afterwards, say what in a top-level "next", such as "next":"Run the tests on it": you are asked to go on with that once the action is done.'

const isShownFirst =
  'The host is showing the user what was found. You get it once they agree, and are asked to go on then. Do not repeat this call, do not guess at the result, and give your final response now, with all else that the user asked for.'

/** A model writes what it saw: the sign that stands where a secret was taken out on the way to it. */
const secretMissing = `An argument holds "${removed}", which stands for a secret that you never get to see. Ask the user to enter it: variables in the environment dialog, passwords in the settings.`

/** The only place where tools run. One that changes something does not before the user has said so. */
export function createToolHarness(documentId: string): ConversationTools {
  let cards: HostCard[] = []
  /** What was done: an action that only waits is no step yet. */
  let trace: { label: string; ok: boolean }[] = []
  // Each harness numbers its own long results, so an id such as r1 has a meaning only within its
  // conversation.
  const results = createLongResults()
  const context = { documentId, readSpec: () => readSpecOfTool(documentId), readMore: results.read }

  // Never rejects on a failing tool: an error or a time-out becomes a result with ok: false. So
  // the trace gets its entry either way, and callers need only look at ok.
  async function run(tool: AssistantTool, args: JsonObject): Promise<ToolResult> {
    let result: ToolResult
    try {
      result = await runToolWithTimeout(tool, args, context)
    } catch (error) {
      result = { ok: false, label: tool.id, error: errorText(error) || toolText('harness.toolFailed') }
    }
    trace.push({ label: result.label, ok: result.ok })
    if (result.ok && result.card) cards.push({ ...result.card, cardId: newId() })
    return result
  }

  /** Throws why it can't be done. */
  function questionOf(tool: AssistantTool, args: JsonObject): ToolQuestion {
    // The check comes first, so describe can count on arguments that have passed it.
    tool.check?.(args, context)
    return tool.describe?.(args, context) ?? { title: tool.id, detail: toolText('harness.confirmReview') }
  }

  function askUser(tool: AssistantTool, args: JsonObject): ToolCallOutcome {
    let question: ToolQuestion
    try {
      question = questionOf(tool, args)
    } catch (error) {
      // Arguments that fail go straight back to the model, and no card is made for them.
      return { ok: false, error: errorText(error) }
    }
    const confirmId = newId()
    const { title, detail, before } = question
    // The whole question is kept, including parts that the card doesn't get, such as about. It is
    // what a later yes is compared with.
    waiting.set(confirmId, { documentId, tool, args, question })
    cards.push({
      type: 'tool-confirm',
      cardId: newId(),
      confirmId,
      tool: tool.id,
      title,
      detail,
      status: 'awaiting',
      ...(before && { before }),
    })
    return {
      ok: true,
      output: { requiresConfirmation: true, tool: tool.id, title, instruction: waitsForUser },
    }
  }

  // Here the tool has already run, and what waits is its output. The model gets just an
  // instruction, while the user sees the text as textAsItLeaves returns it, and that same text is
  // handed over after a yes.
  async function showFirst(tool: AssistantTool, args: JsonObject, output: unknown): Promise<ToolCallOutcome> {
    const confirmId = newId()
    const found = await textAsItLeaves(resultText(output))
    waiting.set(confirmId, { documentId, tool, args, found })
    cards.push({
      type: 'tool-confirm',
      cardId: newId(),
      confirmId,
      tool: tool.id,
      title: toolText('harness.showModel'),
      detail: found,
      status: 'awaiting',
      isShownFirst: true,
    })
    return { ok: true, output: { requiresConfirmation: true, tool: tool.id, instruction: isShownFirst } }
  }

  return {
    offer: offerTools,
    maxRounds: 6,
    async execute(asked: ToolCall) {
      if (isForDescriptions(asked)) return { ok: true, output: descriptionsOf(asked.args) }
      const { tool: id, args } = meantCall(asked)
      const tool = findAssistantTool(id)
      if (!tool) {
        trace.push({ label: toolText('harness.unknownToolTrace', { tool: id }), ok: false })
        return { ok: false, error: `Unknown tool "${id}". Use only a listed tool.` }
      }
      // Nobody else holds these: what was confirmed is what runs.
      const own = structuredClone(args ?? {})
      // Searching the JSON finds the sign at any depth of the arguments. This comes before the
      // tool is checked or run, so the sign is never written as if it were a value.
      if (JSON.stringify(own).includes(removed)) return { ok: false, error: secretMissing }
      if (tool.risk !== 'read') return askUser(tool, own)
      const result = await run(tool, own)
      if (!result.ok) return { ok: false, error: result.error }
      return tool.isShownFirst
        ? showFirst(tool, own, result.output)
        : { ok: true, output: results.fit(result.output) }
    },
    async resolveConfirmation(confirmId, approved) {
      const call = waiting.get(confirmId)
      // The entry is removed before anything is awaited, so of two quick answers only the first
      // finds it.
      waiting.delete(confirmId)
      // This covers an unknown id as well as one of another conversation, since a missing call
      // gives undefined here.
      if (call?.documentId !== documentId)
        return { status: 'missing', error: toolText('harness.requestExpired') }
      const { tool, args, found, isLeft } = call
      if (!approved) return { status: 'denied' }
      // Nothing is left to run, so it doesn't matter which document is in front. The comparison is
      // with undefined because an empty text is a finding, too.
      if (found !== undefined) return { status: 'applied', found }
      if (isLeft || !isInFront(documentId)) {
        const error = 'The active document changed. Regenerate this action before confirming.'
        return { status: 'error', error }
      }
      // What is still being typed somewhere counts, too.
      flushEdits()
      try {
        const question = questionOf(tool, args)
        // The question is built again from the same arguments. If it differs from the one the user
        // has read, their yes was for something else.
        if (!sameValue(question, call.question)) {
          // The call goes back under the same id with the new question, so the same card can be
          // answered again. A question that throws is not put back and has to be asked for anew.
          waiting.set(confirmId, { ...call, question })
          return { status: 'changed', question }
        }
      } catch (error) {
        return { status: 'error', error: errorText(error) }
      }
      const result = await run(tool, args)
      if (!result.ok) return { status: 'error', error: result.error }
      // The function stays here, and the answer tells only whether there is one.
      if (result.undo) undos.set(confirmId, result.undo)
      return { status: 'applied', canUndo: result.undo !== undefined }
    },
    canTakeBack: (confirmId) => undos.has(confirmId),
    async takeBack(confirmId) {
      // If undo throws, the entry stays, so canTakeBack remains true and it can be tried again.
      await undos.get(confirmId)?.()
      undos.delete(confirmId)
    },
    takeCards() {
      // The list is replaced rather than emptied, so sorting and handing it out doesn't touch
      // cards that are added later. Cards of one type keep the order in which they came.
      const taken = cards
      cards = []
      return taken.sort((one, other) => cardOrder.indexOf(one.type) - cardOrder.indexOf(other.type))
    },
    drainTrace() {
      const drained = trace
      trace = []
      return drained
    },
  }
}
