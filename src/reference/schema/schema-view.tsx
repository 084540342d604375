import { ChevronRight } from 'lucide-react'
import { memo, type ReactNode, useState } from 'react'
import { ownMember, type Parameter } from '../../openapi/document'
import { Markdown } from '../../ui-kit/markdown/markdown'
import { useText } from '../localization'
import { type CompositionOption, compositionKind, compositionOptions } from '../model/composition'
import { constraintText } from '../model/constraint-text'
import { parameterSchema, resolveViewSchema, type SchemaField, schemaFields } from '../model/schema-fields'
import { schemaTypeLabel } from '../model/schema-type'
import { CopyableFieldName } from './copyable-field-name'
import './schema.css'

const deepestAlternative = 12

interface SchemaViewProps {
  schema: unknown
  document: object
  /** How many alternatives stand around this one, without a field between them. */
  depth?: number
}

export const SchemaView = memo(function SchemaView({ schema, document, depth = 0 }: SchemaViewProps) {
  const text = useText()
  if (depth >= deepestAlternative)
    return <p className="kre-oas-muted">{text('Schema nesting limit reached.')}</p>
  const resolved = resolveViewSchema(schema, document)
  if (!resolved) return <p className="kre-oas-muted">{text('This schema could not be resolved.')}</p>
  const alternatives = compositionOptions(resolved, document)
  if (alternatives.length > 0) {
    return <Alternatives {...{ alternatives, document, depth }} kind={compositionKind(resolved)!} />
  }
  const fields = schemaFields(resolved, document)
  const type = schemaTypeLabel(resolved, document)
  return (
    <>
      {(fields.length === 0 || type !== 'object') && <p className="kre-oas-type">{type}</p>}
      {fields.length > 0 && <Fields fields={fields} document={document} />}
    </>
  )
})

function Fields({ fields, document }: { fields: SchemaField[]; document: object }) {
  return (
    <ul className="kre-oas-fields">
      {fields.map((field) => (
        <FieldRow key={field.name} field={field} document={document} />
      ))}
    </ul>
  )
}

function FieldRow({ field, document }: { field: SchemaField; document: object }) {
  const { name, schema, required } = field
  const alternatives = compositionOptions(schema, document)
  return (
    <Row
      document={document}
      name={name}
      schema={schema}
      description={ownMember(schema, 'description')}
      constraints={constraintText(schema)}
      required={required}
    >
      {alternatives.length > 0 && (
        <Alternatives {...{ alternatives, document }} kind={compositionKind(schema)!} depth={0} />
      )}
      <ChildFields schema={schema} document={document} />
    </Row>
  )
}

export const ParameterRow = memo(function ParameterRow({
  parameter,
  document,
}: {
  parameter: Parameter
  document: object
}) {
  const schema = parameterSchema(parameter, document)
  const constraints = [constraintText(schema), parameter.deprecated === true && 'deprecated']
  return (
    <Row
      document={document}
      name={parameter.name!}
      schema={schema}
      description={parameter.description}
      constraints={constraints.filter(Boolean).join(' ')}
      place={parameter.in}
      required={Boolean(parameter.required)}
    >
      <ChildFields schema={schema} document={document} />
    </Row>
  )
})

interface RowProps {
  document: object
  name: string
  schema: unknown
  description: unknown
  constraints: string
  place?: string
  required: boolean
  children: ReactNode
}

function Row({ document, name, schema, description, constraints, place, required, children }: RowProps) {
  const text = useText()
  return (
    <li className="kre-oas-field">
      <div className="kre-oas-field-head">
        <CopyableFieldName name={name} />
        <span className="kre-oas-type">{schemaTypeLabel(schema, document)}</span>
        {constraints && <span className="kre-oas-constraints">{constraints}</span>}
        {place && <span className="kre-oas-badge">{place}</span>}
        {required && <span className="kre-oas-badge kre-oas-badge-required">{text('required')}</span>}
      </div>
      {typeof description === 'string' && description !== '' && (
        <Markdown className="kre-oas-markdown" text={description} />
      )}
      {children}
    </li>
  )
}

/** Built only once they are opened, so that a schema may be endless. */
function ChildFields({ schema, document }: { schema: unknown; document: object }) {
  const text = useText()
  const [isOpen, setIsOpen] = useState(false)
  const fields = schemaFields(schema, document)
  if (fields.length === 0) return null
  return (
    <>
      <button
        type="button"
        className="kre-oas-child-toggle"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ChevronRight aria-hidden="true" />
        {text(isOpen ? 'Hide child parameters' : 'Show child parameters')}
      </button>
      {isOpen && <Fields fields={fields} document={document} />}
    </>
  )
}

interface AlternativesProps {
  alternatives: CompositionOption[]
  document: object
  kind: string
  depth: number
}

function Alternatives({ alternatives, document, kind, depth }: AlternativesProps) {
  const [chosen, setChosen] = useState(0)
  const index = Math.min(chosen, alternatives.length - 1)
  return (
    <div className="kre-oas-alternatives">
      <div className="kre-oas-alternatives-head">
        <span className="kre-oas-muted">{kind}</span>
        {alternatives.map(({ label }, position) => (
          <button
            key={position}
            type="button"
            className="kre-oas-alternative"
            aria-pressed={position === index}
            onClick={() => setChosen(position)}
          >
            {label}
          </button>
        ))}
      </div>
      <SchemaView key={index} schema={alternatives[index]!.schema} document={document} depth={depth + 1} />
    </div>
  )
}
