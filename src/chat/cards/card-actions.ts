import type { ActionButton } from '../model/action-buttons'
import type { CapabilityItem, HostCard, ModelCard } from '../model/cards'

/** What a card's view can ask for, by the type of the card. A type that is missing here is not shown. */
export interface CardActions {
  patch: 'preview' | 'apply' | 'reject' | 'inspect'
  /** One value, or all that were chosen in the order of choosing. */
  question: string | string[]
  summary: never
  validation: never
  /** Its label is a model's: what it runs is shown and asked for first. */
  action: ActionButton
  capability: CapabilityItem | 'refresh'
  'official-link': 'open'
  /** The operation to show, as "METHOD /path". */
  'operation-list': string
  /** Whether the tool may run. */
  'tool-confirm': boolean
  'tool-trace': never
  'client-code': { language: string; client: string }
}

export type CardType = keyof CardActions

type CardOf<Type> = Extract<ModelCard | HostCard, { type: Type }>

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
