import { Plus } from 'lucide-react'
import { useRef } from 'react'
import type { Schema } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { Tabs } from '../../ui-kit/tabs'
import { useDesignerLabels } from '../labels/designer-labels'
import { fillLabel } from '../labels/fill-label'
import {
  type CompositionKeyword,
  compositionKeywords,
  schemaListOf,
  setSchemaList,
} from '../model/sub-schemas'
import { useDesigner } from './designer-context'
import { NestedSchemaCard } from './nested-schema-card'
import type { SectionProps } from './section'
import { useEntryKeys } from './use-entry-keys'

export function CompositionTabs(section: SectionProps) {
  const count = (keyword: CompositionKeyword) => schemaListOf(section.schema, keyword).length
  return (
    <Tabs
      keepPages
      listClassName="krDesignerSchemaTabsList"
      defaultValue={compositionKeywords.find(count)}
      pages={compositionKeywords.map((keyword) => ({
        value: keyword,
        label: (
          <>
            {keyword}
            {count(keyword) > 0 && <span className="kr-schema-count">{count(keyword)}</span>}
          </>
        ),
        content: <CompositionList {...section} keyword={keyword} />,
      }))}
    />
  )
}

function CompositionList({ schema, change, keyword }: SectionProps & { keyword: CompositionKeyword }) {
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  const section = useRef<HTMLElement>(null)
  const entries = schemaListOf(schema, keyword)
  const keys = useEntryKeys(entries)
  const set = (list: Schema[]) => change(setSchemaList(keyword, list))

  function add() {
    const list = [...entries, { type: 'object', properties: {} }]
    // Nothing is both a text and one of these objects: the type that a new schema begins with gives way.
    const isBare = Object.keys(schema).length === 1 && schema.type !== 'object'
    change({ ...(isBare && { type: undefined }), ...setSchemaList(keyword, list) })
  }
  return (
    <section ref={section} className="krDesignerSchemaSection">
      {entries.length === 0 && <p>{fillLabel(labels.noCompositionRules, { key: keyword })}</p>}
      {entries.map((entry, at) => {
        const place = { key: keyword, index: at + 1 }
        return (
          <NestedSchemaCard
            key={keys[at]}
            title={`${keyword}[${at}]`}
            panelTitle={`${keyword} · ${at + 1}`}
            configureLabel={fillLabel(labels.configureCompositionItem, place)}
            remove={{
              label: fillLabel(labels.removeCompositionItem, place),
              onClick: () => set(entries.toSpliced(at, 1)),
            }}
            schema={entry}
            path={[keyword, String(at)]}
            onChange={(changed) => set(entries.with(at, changed))}
          />
        )
      })}
      <Button
        size="xs"
        leadingIcon={<Plus />}
        disabled={disabled}
        onClick={() =>
          changeAndFocus(add, () =>
            [...section.current!.querySelectorAll<HTMLElement>('[aria-haspopup]')].at(-1),
          )
        }
      >
        {fillLabel(labels.addCompositionItem, { key: keyword })}
      </Button>
    </section>
  )
}
