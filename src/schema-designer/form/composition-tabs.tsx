/*
 * Edits the lists of schemas under the composition keywords, with one tab for each keyword on
 * offer. CompositionTabs picks the tabs and counts the entries; CompositionList draws a card for
 * each entry and sends every change back as a whole new list. Adding an entry may also change the
 * type of the schema around it, in the same patch.
 */
import { useRef } from 'react'
import type { Schema } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { Plus } from '../../ui-kit/icons'
import { Tabs } from '../../ui-kit/tabs'
import { useDesignerLabels } from '../labels/designer-labels'
import { fillLabel } from '../labels/fill-label'
import { changeSchemaType } from '../model/change-schema-type'
import { inferSchemaType } from '../model/designer-type'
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

/** Says nothing about what is allowed, but for the type. */
const isRemark = (keyword: string) =>
  /^(?:type|title|description|readOnly|writeOnly|deprecated|externalDocs|x-.*)$/.test(keyword)

export function CompositionTabs(section: SectionProps) {
  const { dialect } = useDesigner()
  const count = (keyword: CompositionKeyword) => schemaListOf(section.schema, keyword).length
  // Under swagger only allOf is on offer by itself; another keyword appears there once it has
  // entries. The tab chosen at the start is the first keyword with entries, which is thus among
  // those offered. With no entries at all it is undefined.
  const offered = compositionKeywords.filter(
    (keyword) => keyword === 'allOf' || dialect !== 'swagger' || count(keyword) > 0,
  )
  return (
    <Tabs
      keepPages
      listClassName="krDesignerSchemaTabsList"
      defaultValue={compositionKeywords.find(count)}
      pages={offered.map((keyword) => ({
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
    // Nothing is both a text and one of several objects: the type that a new schema begins with gives way, and one that
    // more is said about is that of its alternatives, too.
    const type = inferSchemaType(schema)
    // A type given as a list, such as string and null, is not bare, and neither is a schema with
    // any keyword that isRemark does not know.
    const isBare = typeof schema.type === 'string' && Object.keys(schema).every(isRemark)
    // With type string and a title, the schema is bare: the new entry is an object and the outer
    // type goes. With type string and minLength 3 it is not: the new entry is a string and the
    // outer type stays.
    const list = [...entries, changeSchemaType(isBare || type === 'any' ? 'object' : type)]
    const givesWay = isBare && type !== 'object'
    // Both parts go in one call, so no state is reported in which the type is gone and the entry
    // not yet there. Spreading false adds nothing.
    change({ ...(givesWay && { type: undefined }), ...setSchemaList(keyword, list) })
  }
  // The add button finds its focus target through a function, because the new card does not exist
  // yet at the click. The last element with aria-haspopup in the section then belongs to the last
  // card.
  return (
    <section ref={section} className="krDesignerSchemaSection">
      {entries.length === 0 && <p>{fillLabel(labels.noCompositionRules, { key: keyword })}</p>}
      {entries.map((entry, at) => {
        // Labels and the panel title count from 1, the card title and the path from 0: the first
        // entry is oneOf[0] on its card and oneOf · 1 on its panel.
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
