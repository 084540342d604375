import { cardsOf } from '../../chat/model/change-cards'
import type { ChatMessage } from '../../chat/model/chat-session'
import type { PlanTable } from '../../scenario/model/plan/plan-tables'

/** As many of the newest ones as a model keeps apart. */
const mostTables = 5

/** The tables of a conversation, which the user has filled. A plan takes their rows by name. */
export const dataTables = (messages: readonly ChatMessage[]): PlanTable[] =>
  cardsOf(messages, 'data-table')
    .slice(-mostTables)
    .map(({ title, ref, columns, rows }, index) => ({
      name: `table ${index + 1}`,
      about: [title, ref].filter(Boolean).join(' · '),
      columns: columns.map(({ key }) => key),
      rows: rows.map((cells) =>
        Object.fromEntries(columns.map(({ key }, column) => [key, String(cells[column] ?? '')])),
      ),
    }))
