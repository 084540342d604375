import type { EndpointLocation } from '../../openapi/move-operation'
import type { DataValue } from '../../scenario/model/cards/data-form-card'
import type { ActionButton } from '../model/action-buttons'
import type { CapabilityItem, CardOf, CardType } from '../model/cards'
import type { DataTable } from '../model/data-table'

/** The type checker names the card that is missing. */
type OfEachCard<Actions extends Record<CardType, unknown>> = Actions

/** What a card's view can ask for, by the type of the card. */
export type CardActions = OfEachCard<{
  patch: 'preview' | 'apply' | 'reject' | 'inspect'
  /** One value, or all that were chosen in the order of choosing. */
  question: string | string[]
  summary: never
  validation: never
  /** Its label is a model's: a command that it runs is shown in full. */
  action: ActionButton
  capability: CapabilityItem | 'refresh' | 'connect'
  'official-link': 'open'
  /** The operation to show, as "METHOD /path". */
  'operation-list': string
  /** Whether the tool may run. */
  'tool-confirm': boolean | 'undo'
  'tool-trace': never
  'client-code': { language: string; client: string }
  sql: never
  /** The values by name. */
  'data-form': Record<string, DataValue>
  'data-table': DataTable
  'scenario-plan': 'run' | 'refine' | 'toggle-stop' | { show: PlanSide } | { quote: string } | OpenRef
  'scenario-run': 'cancel' | 'rerun' | OpenRef
  'scenario-report': 'show' | 'rerun' | 'debug' | 'export' | { test: EndpointLocation } | OpenRef
  'scenario-fix': 'apply'
}>

/** What a plan can be looked at for. */
export type PlanSide = 'data' | 'variables' | 'assertions'

/** Shows an operation, as "METHOD /path". */
interface OpenRef {
  open: string
}

/** Something that the user asked for on a card. */
export type CardEvent = {
  [Type in CardType]: { type: Type; card: CardOf<Type>; action: CardActions[Type] }
}[CardType]

/** Does what somebody asks for on cards. */
export type CardHandlers = {
  [Type in CardType]?: (card: CardOf<Type>, action: CardActions[Type]) => unknown
}

export interface CardProps<Type extends CardType> {
  card: CardOf<Type>
  act: (action: CardActions[Type]) => void
  /** The assistant is busy and takes nothing on. */
  disabled: boolean
  /** Why the last attempt on this card failed. */
  error?: string
  /** The change that it has made can be looked at and taken back. */
  hasDiff: boolean
}
