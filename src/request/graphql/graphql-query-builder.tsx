/*
 * Lays out the query builder as two resizable panes, the structure to tick and the text that
 * results. The builder store comes in as a prop and is put into BuilderContext, through which the
 * output pane reaches it; the other props go on to the structure pane. Undo keys pressed anywhere
 * inside bubble up to the outer element.
 */
import { useTranslation } from 'react-i18next'
import { isUndoKey } from '../../ui-kit/is-undo-key'
import { Splitter, SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { useCompactWidth } from '../../ui-kit/use-compact-width'
import { BuilderContext } from './builder-context'
import './graphql-query-builder.css'
import { OutputPane } from './output-pane'
import type { QueryBuilder } from './query-builder'
import { StructurePane, type StructurePaneProps } from './structure-pane'

export interface GraphqlQueryBuilderProps extends StructurePaneProps {
  builder: QueryBuilder
}

/** Fields to tick, and the query that comes of it. */
export function GraphqlQueryBuilder({ builder, ...structure }: GraphqlQueryBuilderProps) {
  const { t } = useTranslation()
  const { ref, compact } = useCompactWidth(721)
  // The key changes with compact, so React mounts a new Splitter that starts from the default
  // sizes of that layout. Component state inside the panes is lost then, while the builder's store
  // is not.
  return (
    <BuilderContext value={builder}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the usual keys give back what a click has taken */}
      <div
        ref={ref}
        className="kr-query-builder"
        data-compact={compact || undefined}
        onKeyDown={(event) => {
          // bringBack stands last because calling it already changes the store. When it returns
          // false, the key press keeps its default action.
          if (!event.defaultPrevented && isUndoKey(event) && builder.bringBack()) event.preventDefault()
        }}
      >
        <Splitter
          key={String(compact)}
          orientation={compact ? 'vertical' : 'horizontal'}
          defaultSizes={compact ? [55, 45] : [58, 42]}
          panels={
            compact
              ? [
                  { id: 'structure', minSize: 20 },
                  { id: 'output', minSize: 20 },
                ]
              : [
                  { id: 'structure', minSize: '280px' },
                  { id: 'output', minSize: '300px' },
                ]
          }
        >
          <SplitterPanel id="structure">
            <StructurePane {...structure} />
          </SplitterPanel>
          <SplitterHandle id="structure:output" label={t('graphql.resizePanes')} />
          <SplitterPanel id="output">
            <OutputPane sideBySide={compact} />
          </SplitterPanel>
        </Splitter>
      </div>
    </BuilderContext>
  )
}
