/*
 * Draws the form fields for keywords that describe a schema or give sample values, with the rarer
 * ones folded away in LessCommonOptions. Each field reads its keyword from schema and reports a
 * patch for that keyword through change; an emptied text or a switch turned off is reported as
 * undefined. The dialect decides which keywords appear, but one that the schema already has is
 * shown in any dialect, so that it can still be edited or taken out.
 */
import { isRecord } from '../../base/record'
import { TextArea } from '../../ui-kit/text-area'
import { useDesignerLabels } from '../labels/designer-labels'
import { inferSchemaType } from '../model/designer-type'
import { parseJsonOrText } from '../model/value-text'
import { useDesigner, useNewKeywords } from './designer-context'
import { DraftField, TextField } from './draft-field'
import { Field, SwitchField } from './fields'
import type { SectionProps } from './section'
import { TypedValueInput, valueTextError } from './typed-value-input'
import { ValueList } from './value-list'

export function AdvancedOptionsSection({ schema, change }: SectionProps) {
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  // The type is part of the keys of the example and default inputs, so a change from string to
  // object mounts them anew and drops text that was typed for the old type. The words in front
  // keep the two keys apart, since both inputs are siblings with the same type.
  const type = inferSchemaType(schema)
  // Asked for const and examples: under json-schema both show, elsewhere only one that the schema
  // already carries.
  const offers = useNewKeywords(schema)
  return (
    <section className="krDesignerSchemaSection">
      <header>
        <h4>{labels.advancedOptions}</h4>
      </header>
      <div className="kr-schema-grid">
        <TextField label={labels.title} value={schema.title} onChange={(title) => change({ title })} />
        {offers('const') && (
          <DraftField
            label={labels.const}
            value={schema.const}
            // Any JSON value; what is none is a text.
            parse={(text) => (text === '' ? undefined : parseJsonOrText(text))}
            onChange={(value) => change({ const: value })}
          />
        )}
        <Field label={labels.description} wide>
          {(control) => (
            <TextArea
              {...control}
              rows={3}
              disabled={disabled}
              value={typeof schema.description === 'string' ? schema.description : ''}
              onChange={({ target }) => change({ description: target.value || undefined })}
            />
          )}
        </Field>
        <TypedValueInput
          key={`example ${type}`}
          label={labels.example}
          value={schema.example}
          type={type}
          placeholder={type === 'object' || type === 'array' ? labels.validJson : undefined}
          onChange={(example) => change({ example })}
        />
        <TypedValueInput
          key={`default ${type}`}
          label={labels.defaultValue}
          value={schema.default}
          type={type}
          onChange={(value) => change({ default: value })}
        />
      </div>
      {offers('examples') && (
        <ValueList
          title={labels.examples}
          addLabel={labels.addExample}
          emptyLabel={labels.noExamples}
          entryLabel={labels.exampleN}
          removeLabel={labels.removeExample}
          values={Array.isArray(schema.examples) ? schema.examples : []}
          type={type}
          errorOf={(text) => valueTextError(type, text, labels)}
          onChange={(examples) => change({ examples })}
        />
      )}
      <details className="kr-schema-details">
        <summary>{labels.showLessCommonOptions}</summary>
        <LessCommonOptions schema={schema} change={change} />
      </details>
    </section>
  )
}

function LessCommonOptions({ schema, change }: SectionProps) {
  const labels = useDesignerLabels()
  const offers = useNewKeywords(schema)
  const { dialect } = useDesigner()
  /** Version 2.0 has neither. */
  const isKnown = (keyword: string) => dialect !== 'swagger' || schema[keyword] !== undefined
  // Anything but a record counts as empty here. Editing the address spreads docs first, so a
  // description beside it survives; clearing the address makes the whole externalDocs undefined,
  // description included.
  const docs = isRecord(schema.externalDocs) ? schema.externalDocs : {}
  // Only a literal true shows as on. Turning the switch off reports undefined rather than false,
  // so the keyword is not written out with its default.
  const flag = (keyword: 'deprecated' | 'writeOnly', label: string) => (
    <SwitchField
      label={label}
      checked={schema[keyword] === true}
      onChange={(checked) => change({ [keyword]: checked || undefined })}
    />
  )
  // Two different tests apply here. The content keywords need json-schema, while writeOnly and
  // deprecated are missing only under swagger. A dialect that is neither therefore gets the two
  // switches without the content fields, unless the schema already has those.
  return (
    <div className="kr-schema-grid">
      {(['contentEncoding', 'contentMediaType'] as const).filter(offers).map((keyword) => (
        <TextField
          key={keyword}
          label={labels[keyword]}
          value={schema[keyword]}
          onChange={(value) => change({ [keyword]: value })}
        />
      ))}
      {isKnown('writeOnly') && (
        <div className="kr-schema-field">
          <span>{labels.writeOnly}</span>
          {flag('writeOnly', labels.hiddenFromResponses)}
        </div>
      )}
      {isKnown('deprecated') && flag('deprecated', labels.deprecated)}
      <TextField
        wide
        label={labels.externalDocsUrl}
        value={docs.url}
        onChange={(url) => change({ externalDocs: url && { ...docs, url } })}
      />
    </div>
  )
}
