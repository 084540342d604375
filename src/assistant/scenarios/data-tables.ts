import type { CardOf } from '../../chat/model/cards'
import { cardsOf } from '../../chat/model/change-cards'
import type { ChatMessage } from '../../chat/model/chat-session'
import type { PlanTable } from '../../scenario/model/plan/plan-tables'
import { type DataRow, planLimits, type ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'

/** As many of the newest ones as a model keeps apart. */
const mostTables = 5

type Table = Pick<CardOf<'data-table'>, 'columns' | 'rows'>

const rowsOf = ({ columns, rows }: Table): DataRow[] =>
  rows.map((cells) =>
    Object.fromEntries(columns.map(({ key }, column) => [key, String(cells[column] ?? '')])),
  )

/** The tables of a conversation, which the user has filled. A plan takes their rows by name. */
export const dataTables = (messages: readonly ChatMessage[]): PlanTable[] =>
  cardsOf(messages, 'data-table')
    .slice(-mostTables)
    .map((card, index) => ({
      name: `table ${index + 1}`,
      about: [card.title, card.ref].filter(Boolean).join(' · '),
      columns: card.columns.map(({ key }) => key),
      rows: rowsOf(card),
    }))

/** The plan with the rows that it has of a table as they stand there now. Those that it changes itself stay. */
export function withCorrectedRows<Plan extends ScenarioDefinition>(
  plan: Plan,
  old: Table,
  table: Table,
): Plan {
  const [before, after] = [rowsOf(old), rowsOf(table)]
  const correct = <Holder extends { data?: DataRow[] }>(holder: Holder, most: number): Holder => {
    const { data: rows = [] } = holder
    const places = rows.map((row) => before.findIndex((each) => isSame(each, row)))
    if (rows.length === 0 || places.includes(-1)) return holder
    const isWhole = rows.length === Math.min(before.length, most)
    const kept = places.flatMap(
      (place): DataRow | DataRow[] =>
        after.find((row) => isSame(row, before[place]!)) ?? (isJustChanged ? after[place]! : []),
    )
    return { ...holder, data: (isWhole ? after : kept).slice(0, most) }
  }
  const isJustChanged = before.length === after.length
  return {
    ...correct(plan, planLimits.scenarioRows),
    steps: plan.steps.map((step) =>
      step.request ? { ...step, request: correct(step.request, planLimits.stepRows) } : step,
    ),
  }
}

const isSame = (one: DataRow, other: DataRow): boolean => JSON.stringify(one) === JSON.stringify(other)
