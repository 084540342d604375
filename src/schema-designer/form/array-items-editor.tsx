/*
 * Edits what an array may hold: the schema of its items, its size, uniqueness, a contained schema
 * and the schemas of its first places. Each nested schema gets a card that reports a whole new
 * schema, which is turned here into a patch of the array's own schema for change. PrefixItems does
 * the same for a list, where each addition, removal or edit builds a new list and sends it whole.
 */
import type { Schema } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { Plus } from '../../ui-kit/icons'
import { useDesignerLabels } from '../labels/designer-labels'
import { fillLabel } from '../labels/fill-label'
import { isSchema, itemsOf, prefixItemsOf, setSchemaList, typeWith } from '../model/sub-schemas'
import { useDesigner, useNewKeywords } from './designer-context'
import { SwitchField } from './fields'
import { NestedSchemaCard } from './nested-schema-card'
import { NumberFields } from './number-fields'
import type { SectionProps } from './section'
import { useEntryKeys } from './use-entry-keys'

const limits = ['minItems', 'maxItems'] as const
/**
 * These are filtered one by one, so an older document that has only minContains shows that field
 * without maxContains.
 */
const containsLimits = ['minContains', 'maxContains'] as const
/** Stands for a keyword that is not there yet; configuring it writes the keyword. */
const text: Schema = { type: 'string' }

/**
 * When items or contains holds no schema, its card shows the text schema, yet nothing is written
 * until the card reports a change. A change of items sets the type in the same patch, so that a
 * schema whose array type was only inferred says so from then on.
 */
export function ArrayItemsEditor({ schema, change }: SectionProps) {
  const labels = useDesignerLabels()
  const offers = useNewKeywords(schema)
  const configure = (name: string) => fillLabel(labels.configureItem, { name })
  return (
    <>
      <NestedSchemaCard
        title={labels.itemsSchema}
        description={labels.itemsSchemaDescription}
        configureLabel={configure(labels.itemsSchema)}
        schema={itemsOf(schema) ?? text}
        path={['items']}
        onChange={(items) => change({ type: typeWith(schema, 'array'), items })}
      />
      <div className="kr-schema-grid">
        <NumberFields
          schema={schema}
          change={change}
          keywords={[...limits, ...containsLimits.filter(offers)]}
        />
      </div>
      <SwitchField
        label={labels.uniqueItems}
        checked={schema.uniqueItems === true}
        onChange={(checked) => change({ uniqueItems: checked || undefined })}
      />
      {offers('contains') && (
        <NestedSchemaCard
          title={labels.containsSchema}
          description={labels.containsSchemaDescription}
          configureLabel={configure(labels.containsSchema)}
          schema={isSchema(schema.contains) ? schema.contains : text}
          path={['contains']}
          onChange={(contains) => change({ contains })}
        />
      )}
      {offers('prefixItems') && <PrefixItems schema={schema} change={change} />}
    </>
  )
}

function PrefixItems({ schema, change }: SectionProps) {
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  const items = prefixItemsOf(schema)
  // The cards need keys that belong to the entries. With the index as key, removing the first
  // entry would leave its card, with all its state, to the second.
  const keys = useEntryKeys(items)
  // The list passed in must be a new one. The add button appends the same text object each time,
  // so entries may share it, and changing one in place would change the others and every card that
  // falls back on it.
  const set = (list: Schema[]) => change(setSchemaList('prefixItems', list))
  return (
    <section className="krDesignerSchemaSection">
      <header>
        <h4>{labels.tuplePrefixItems}</h4>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Plus />}
          disabled={disabled}
          onClick={() => set([...items, text])}
        >
          {labels.addPrefixItem}
        </Button>
      </header>
      {items.length === 0 && <p>{labels.noPrefixItems}</p>}
      {items.map((item, at) => {
        // People count from 1 and the path from 0: the third entry is titled with 3 and has the
        // path prefixItems, 2.
        const title = fillLabel(labels.prefixItem, { index: at + 1 })
        return (
          <NestedSchemaCard
            key={keys[at]}
            title={title}
            description={labels.prefixItemDescription}
            configureLabel={fillLabel(labels.configureItem, { name: title })}
            remove={{
              label: fillLabel(labels.removeItem, { name: title }),
              // Removes by position, as two entries may be equal: taking out place 1 of a, b, c
              // leaves a, c.
              onClick: () => set(items.toSpliced(at, 1)),
            }}
            schema={item}
            path={['prefixItems', String(at)]}
            onChange={(changed) => set(items.with(at, changed))}
          />
        )
      })}
    </section>
  )
}
