/*
 * Shows the SQL text of a card as highlighted code with the shared code actions above it. Both get
 * the same text, and the file name comes from the dialect, so mysql gives mysql.sql.
 */
import { memo } from 'react'
import { CodeActions } from '../../debugger/client-code/code-actions'
import { HighlightedCode } from '../../reference/code/highlighted-code'
import { Database } from '../../ui-kit/icons'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'
import '../../debugger/client-code/client-code-view.css'

/** Statements for a database. Nobody has run them. */
export default memo(function SqlCard({ card }: CardProps<'sql'>) {
  const { title, sql, dialect } = card
  return (
    <CardFrame icon={<Database />} title={title}>
      <div className="kr-client-code">
        <header>
          <CodeActions code={sql} fileName={`${dialect}.sql`} />
        </header>
        <HighlightedCode code={sql} language="sql" />
      </div>
    </CardFrame>
  )
})
