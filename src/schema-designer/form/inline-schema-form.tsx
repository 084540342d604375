/*
 * Lays out the form for a schema that is an object: a header with what most types share, the
 * choice of a reference, and pages that depend on the type. The sections keep no schema of their
 * own. They send patches to `change`, or a whole new schema to `replace`, which makes a patch of
 * it, so everything leaves by one way. While the schema has a `$ref`, the pages are hidden and the
 * header and the reference stay.
 */
import { useState } from 'react'
import type { JsonObject } from '../../base/record'
import { Select } from '../../ui-kit/select'
import { Tabs } from '../../ui-kit/tabs'
import { useDesignerLabels } from '../labels/designer-labels'
import { asDesignerType, type DesignerType, designerTypes, inferSchemaType } from '../model/designer-type'
import { mayBeNull, nullPatch } from '../model/dialect'
import type { Patch } from '../model/paths'
import { compositionKeywords } from '../model/sub-schemas'
import { treeTypeChange } from '../model/tree-types'
import { AdvancedOptionsSection } from './advanced-options-section'
import { ArrayItemsEditor } from './array-items-editor'
import { CompositionTabs } from './composition-tabs'
import { NumericConstraints, StringConstraints } from './constraints'
import { useDesigner } from './designer-context'
import { TextField } from './draft-field'
import { EnumValuesEditor } from './enum-values-editor'
import { SwitchField } from './fields'
import { ObjectSchemaEditor } from './object-schema-editor'
import { ReferenceSection } from './reference-picker'
import type { SectionProps } from './section'

export interface InlineSchemaFormProps {
  /** A name to edit along with the schema. */
  schemaName?: string
  onNameChange?: (name: string) => void
  required?: boolean
  /**
   * The required mark belongs to the object around this schema, so its switch is shown only to
   * owners that take this callback.
   */
  onRequiredChange?: (required: boolean) => void
  /** Lays the form out for this type, whatever the schema says. */
  schemaType?: DesignerType
  onTypeChange?: (type: DesignerType) => void
  formatOptions?: readonly string[]
  showAdvanced?: boolean
  showComposition?: boolean
}

interface FormProps extends InlineSchemaFormProps, SectionProps {
  nested: boolean
}

/**
 * Offered when the owner gives no `formatOptions`. A type that is missing here gets an empty list.
 */
const formatsOfTypes: Partial<Record<DesignerType, readonly string[]>> = {
  string: [
    'date',
    'date-time',
    'time',
    'duration',
    'email',
    'idn-email',
    'hostname',
    'idn-hostname',
    'ipv4',
    'ipv6',
    'uri',
    'uri-reference',
    'iri',
    'iri-reference',
    'uuid',
    'regex',
    'json-pointer',
    'relative-json-pointer',
  ],
  number: ['float', 'double'],
  integer: ['int32', 'int64'],
}

export function InlineSchemaForm(props: FormProps) {
  const { schema, change, showAdvanced = true, showComposition = true } = props
  const labels = useDesignerLabels()
  // Decides the core page, whether allowed values are offered, and what the header shows as the
  // type.
  const type = props.schemaType ?? inferSchemaType(schema)
  const formats = props.formatOptions ?? formatsOfTypes[type] ?? []
  // The same object back means that nothing changed. Otherwise the patch names the old keys as
  // undefined and lays the new ones over them: from { type: 'string', format: 'email' } to { type:
  // 'integer' } it is { type: 'integer', format: undefined }. Without the undefined entries
  // `format` would stay.
  const replace = (next: JsonObject) => next !== schema && change(patchTo(schema, next))
  const section = { schema, change }

  function core() {
    switch (type) {
      case 'string':
        return <StringConstraints {...section} formats={formats} />
      case 'number':
      case 'integer':
        return <NumericConstraints {...section} formats={formats} />
      case 'boolean':
        return <p>{labels.booleanConstraintsNote}</p>
      case 'array':
        return <ArrayItemsEditor {...section} />
      case 'object':
        return <ObjectSchemaEditor {...section} replace={replace} />
      // The types `any` and `null` have no constraints of their own, so their core page is empty.
      default:
        return null
    }
  }

  const hasEnum = ['string', 'number', 'integer', 'boolean'].includes(type)
  // A page that is switched off leaves `false` in this list, which is filtered out before the tabs
  // are drawn.
  const pages = [
    { value: 'core', label: labels.tabCore, content: core() },
    {
      value: 'validation',
      label: labels.tabValidation,
      content: (
        <>
          {hasEnum && <EnumValuesEditor {...section} type={type} />}
          {showComposition && <CompositionSection {...section} />}
        </>
      ),
    },
    showAdvanced && {
      value: 'advanced',
      label: labels.tabAdvanced,
      content: <AdvancedOptionsSection {...section} />,
    },
  ]
  return (
    <div className="kr-schema-form">
      <HeaderSection {...props} type={type} replace={replace} />
      <ReferenceSection {...section} />
      {!schema.$ref && (
        <Tabs pages={pages.filter((page) => page !== false)} listClassName="InlineSchemaEditor_tabsList" />
      )}
    </div>
  )
}

interface HeaderSectionProps extends FormProps {
  type: DesignerType
  replace: (schema: JsonObject) => void
}

/**
 * Turning read-only off sends undefined instead of `false`, so the keyword leaves the schema. The
 * name field is left out in a nested form, where the name is edited outside.
 */
function HeaderSection(props: HeaderSectionProps) {
  const { schema, change, replace, type, onRequiredChange } = props
  const labels = useDesignerLabels()
  const { dialect } = useDesigner()
  // Without a `type` there is nothing that null could be added to, and `any` and `null` allow it
  // already. Swagger 2.0 has no keyword for it.
  const hasNull = dialect !== 'swagger' && type !== 'any' && type !== 'null' && schema.type !== undefined
  return (
    <section className="krDesignerSchemaSection kr-schema-grid">
      {!props.nested && (
        <TextField
          wide
          className="kr-schema-code"
          label={labels.fieldName}
          placeholder={labels.fieldNamePlaceholder}
          value={props.schemaName}
          onChange={(name) => props.onNameChange?.(String(name ?? ''))}
        />
      )}
      <div className="kr-schema-field">
        <span>{labels.type}</span>
        <SchemaTypeSelect
          type={type}
          onChange={(chosen) => {
            // The schema goes out before the type is reported, so an owner that listens to both
            // hears of the change first.
            replace(treeTypeChange(schema, chosen))
            props.onTypeChange?.(chosen)
          }}
        />
      </div>
      {onRequiredChange && (
        <SwitchField label={labels.required} checked={props.required === true} onChange={onRequiredChange} />
      )}
      {hasNull && (
        <SwitchField
          label={labels.nullable}
          checked={mayBeNull(schema)}
          onChange={(checked) => change(nullPatch(schema, checked, dialect))}
        />
      )}
      <SwitchField
        label={labels.readOnly}
        hint={labels.hiddenFromRequests}
        checked={schema.readOnly === true}
        onChange={(checked) => change({ readOnly: checked || undefined })}
      />
      <TextField
        wide
        label={labels.description}
        placeholder={labels.descriptionPlaceholder}
        value={schema.description}
        onChange={(description) => change({ description })}
      />
    </section>
  )
}

/**
 * `as const` keeps the label keys as literal types, so a misspelt key fails to compile where the
 * labels are looked up.
 */
const typeLabels = {
  any: 'typeAny',
  string: 'typeString',
  number: 'typeNumber',
  integer: 'typeInteger',
  boolean: 'typeBoolean',
  array: 'typeArray',
  object: 'typeObject',
  null: 'typeNull',
} as const

function SchemaTypeSelect({
  type,
  onChange,
}: {
  type: DesignerType
  onChange: (type: DesignerType) => void
}) {
  const labels = useDesignerLabels()
  const { disabled, dialect } = useDesigner()
  // `null` as a type of its own belongs to the JSON Schema dialect. Elsewhere it is offered only
  // when the schema has it already, since the select would otherwise have no option for its
  // present value.
  const types = designerTypes.filter((name) => name !== 'null' || name === type || dialect === 'json-schema')
  return (
    <Select
      ariaLabel={labels.type}
      size="xs"
      fluid
      disabled={disabled}
      placeholder={labels.selectTypePlaceholder}
      value={type}
      onValueChange={(value) => onChange(asDesignerType(value))}
      options={types.map((value) => ({ value, label: labels[typeLabels[value]] }))}
    />
  )
}

function CompositionSection(section: SectionProps) {
  const labels = useDesignerLabels()
  // Rules that exist are not hidden from who looks for them.
  const [startsOpen] = useState(() => compositionKeywords.some((keyword) => section.schema[keyword]))
  // `startsOpen` is worked out once, when the section appears. If it followed the schema, removing
  // the last rule would close the section while someone is working in it.
  return (
    <details className="InlineSchemaEditor_reference kr-schema-details" open={startsOpen}>
      <summary>{labels.compositionRules}</summary>
      <CompositionTabs {...section} />
    </details>
  )
}

/** The patch that makes one schema of another. */
const patchTo = (schema: JsonObject, next: JsonObject): Patch => ({
  ...Object.fromEntries(Object.keys(schema).map((key) => [key, undefined])),
  ...next,
})
