import type { EditorMode } from '../editor-mode'
import type { JsonSchema } from '../schema/json-schema'
import type { Position, TextRange } from '../text-range'

export interface SuggestRequest {
  text: string
  mode: EditorMode
  cursor: Position
  schema?: JsonSchema
  /** Offered in script mode. */
  snippets?: string[]
  /** The editor's two switches: what one offers, the other leaves out. */
  enableCompletion: boolean
  enableInlineSuggestions: boolean
}

export interface Suggestion {
  label: string
  detail?: string
  documentation?: string
  insertText: string
  filterText: string
  sortText: string
  kind: 'property' | 'value' | 'snippet'
  deprecated: boolean
}

/** All suggestions replace the same range. */
export interface SuggestionList {
  range: TextRange
  suggestions: Suggestion[]
  /** The code editor must insert further lines exactly as written (YAML). */
  keepWhitespace: boolean
}

export interface InlineSuggestion {
  range: TextRange
  insertText: string
}

/** For the suggestion list; null when there is nothing to offer. */
export function suggest(_request: SuggestRequest): SuggestionList | null {
  throw new Error('Under construction')
}

/** The ghost text. */
export function suggestInline(_request: SuggestRequest): InlineSuggestion | null {
  throw new Error('Under construction')
}

/**
 * What to open once the cursor rests: the suggestion list; the ghost text (and close the list);
 * 'nothing' closes the list, 'leave' touches neither.
 */
export function suggestAutomatically(_request: SuggestRequest): 'list' | 'inline' | 'nothing' | 'leave' {
  throw new Error('Under construction')
}
