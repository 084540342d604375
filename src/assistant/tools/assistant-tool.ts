import { errorText } from '../../base/error-text'
import type { JsonObject } from '../../base/record'
import type { CardOf } from '../../chat/model/cards'
import { changeForNow } from '../../documents/environment/take-back'
import { i18n } from '../../locales/i18n'
import type { ApiInventory } from '../../openapi/inventory/api-inventory'

/** A document as a tool finds it, with all that was typed until now. */
export interface SpecOfTool {
  text: string
  /** Undefined where the text can't be read. */
  document: unknown
  inventory?: ApiInventory
}

/** Where a tool runs. */
export interface ToolContext {
  /** Of the document that the conversation is about. */
  documentId: string
  readSpec: () => Promise<SpecOfTool>
  /** A part of a result that was too long, counted from 1. */
  readMore: (id: string, part: number) => string | undefined
}

/** What some results show to the user; the others only tell the model. */
export type ToolCard =
  | Omit<CardOf<'client-code'>, 'cardId'>
  | Omit<CardOf<'official-link'>, 'cardId'>
  | Omit<CardOf<'operation-list'>, 'cardId'>
  | Omit<CardOf<'sql'>, 'cardId'>

export type ToolResult =
  | {
      ok: true
      /** Names the step to the user. */
      label: string
      output: unknown
      card?: ToolCard
      /** Takes back what was done; throws where that was changed since. */
      undo?: Undo
    }
  | { ok: false; label: string; error: string }

export type Undo = () => unknown

/** What the user is asked. */
export interface ToolQuestion {
  title: string
  /** Exactly what would happen. */
  detail: string
  /** What goes or is written over. A model reads the rest of the card, and not this. */
  before?: string
  /** What the words mean without saying it all: where that has changed since, the user is asked anew. */
  about?: unknown
}

export interface ToolParameters {
  type: 'object'
  properties: JsonObject
  required?: string[]
  additionalProperties: false
  description?: string
}

/** Something that the model may ask the application to do. */
export interface AssistantTool {
  /** Area and name, as in "spec.getOperation". */
  id: string
  /** All but "read" wait for the user's word. */
  risk: 'read' | 'write' | 'danger'
  /** What it reads is the user's own: they see the text first, as it would go out, and decide. */
  isShownFirst?: true
  /** A picture of the arguments, for models that call tools within their reply. */
  argsHint: string
  /** For the model: what comes may look otherwise, and `run` takes nothing for granted. */
  parameters: ToolParameters
  /** Tells the model what the tool does, and when to use it. */
  description: string
  /** Throws why a call can't work, before the user is asked about it. */
  check?: (args: JsonObject, context: ToolContext) => unknown
  /** As things stand now: once more when the user agrees. */
  describe?: (args: JsonObject, context: ToolContext) => ToolQuestion
  run: (args: JsonObject, context: ToolContext) => ToolResult | Promise<ToolResult>
}

export const parametersOf = (properties: JsonObject, ...required: string[]): ToolParameters => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required }),
  additionalProperties: false,
})

export const emptyToolParameters = parametersOf({})

/** A text about a tool, for the user. */
export const toolText = (key: string, values?: JsonObject): string => i18n.t(`aiChat.tools.${key}`, values)

export const toolFailure = (label: string, error: string): ToolResult => ({ ok: false, label, error })

/** For bodies that throw what went wrong, as one sentence. What they do can be taken back if they hand on how. */
export async function attempt(
  label: string,
  work: (canUndo: (undo: Undo) => void) => unknown,
): Promise<ToolResult> {
  let undo: Undo | undefined
  try {
    const output = await work((given) => {
      undo = given
    })
    return { ok: true, label, output, ...(undo && { undo }) }
  } catch (error) {
    return toolFailure(label, errorText(error))
  }
}

/** For whoever takes back something that is no longer as it was left. */
export const changedSince = (): Error => new Error(toolText('harness.changedSince'))

/** Changes environments and variables, and answers how to take it back. */
export function changeEnvironments(change: () => void): Undo {
  const takeBack = changeForNow(change)
  return () => {
    if (!takeBack()) throw changedSince()
  }
}

/** An argument without blanks around it; nothing where no text is left. */
export const trimmedArgument = (value: unknown): string | undefined =>
  (typeof value === 'string' && value.trim()) || undefined
