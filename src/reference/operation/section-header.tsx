/*
 * Draws the heading shared by the sections of an operation, with an optional count and a
 * description read as Markdown.
 */
import { Markdown } from '../../ui-kit/markdown/markdown'

interface SectionHeaderProps {
  title: string
  description?: string
  /**
   * Zero is shown too; only undefined leaves the number out.
   */
  count?: number
}

export const SectionHeader = ({ title, description, count }: SectionHeaderProps) => (
  <header className="kre-oas-section-header">
    <h3>
      {title}
      {count !== undefined && <span className="kre-oas-count">{count}</span>}
    </h3>
    {description && <Markdown className="kre-oas-markdown kre-oas-muted" text={description} />}
  </header>
)
