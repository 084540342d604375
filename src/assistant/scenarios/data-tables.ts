import type { DataTableCard } from '../../chat/model/cards'
import type { ChatMessage } from '../../chat/model/chat-session'
import type { PlanTable } from '../../scenario/model/plan/plan-tables'

/** As many of the newest ones as a model keeps apart. */
const mostTables = 5

/** The tables of a conversation, which the user has filled. A plan takes their rows by name. */
export const dataTables = (messages: readonly ChatMessage[]): PlanTable[] =>
  messages
    .flatMap(({ cards = [] }) => cards)
    .filter(({ type }) => type === 'data-table')
    .slice(-mostTables)
    .map((card, index) => {
      const { title, ref, columns, rows } = card as unknown as DataTableCard
      return {
        name: `table ${index + 1}`,
        about: [title, ref].filter(Boolean).join(' · '),
        columns: columns.map(({ key }) => key),
        rows: rows.map((cells) =>
          Object.fromEntries(columns.map(({ key }, column) => [key, String(cells[column] ?? '')])),
        ),
      }
    })
