/*
 * Maps each card type to the component that draws it, so that a component can be picked by the
 * type of its card. The entries wrapped in `lazy` import their module when such a card is first
 * rendered, so they need a Suspense boundary above them; the capability card is imported directly
 * and is there at once.
 */
import { type ComponentType, lazy } from 'react'
import type { CardType } from '../model/cards'
import CapabilityCard from './capability-card'
import type { CardProps } from './card-actions'

/**
 * The mapped type asks for an entry for each member of CardType, with props of that same type, so
 * a card type without a component fails to compile.
 */
type CardTable = { [Type in CardType]: ComponentType<CardProps<Type>> }

/** The look of each card. Its code comes with the first card of its type. */
export const cardTable: CardTable = {
  patch: lazy(() => import('./patch-card')),
  question: lazy(() => import('./question-card')),
  summary: lazy(() => import('./summary-card')),
  validation: lazy(() => import('./validation-card')),
  action: lazy(() => import('./action-card')),
  // Every conversation begins with it.
  capability: CapabilityCard,
  'official-link': lazy(() => import('./official-link-card')),
  'operation-list': lazy(() => import('./operation-list-card')),
  'tool-confirm': lazy(() => import('./tool-confirm-card')),
  'tool-trace': lazy(() => import('./tool-trace-card')),
  'client-code': lazy(() => import('./client-code-card')),
  sql: lazy(() => import('./sql-card')),
  'data-form': lazy(() => import('./test-data/data-form-card')),
  'data-table': lazy(() => import('./test-data/data-table-card')),
  'scenario-plan': lazy(() => import('./scenario/scenario-plan-card')),
  'scenario-run': lazy(() => import('./scenario/scenario-run-card')),
  'scenario-report': lazy(() => import('./scenario/scenario-report-card')),
  'scenario-fix': lazy(() => import('./scenario/scenario-fix-card')),
}
