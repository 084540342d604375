/*
 * Draws a schema as a description, a type with its constraints, and then either alternatives or a
 * list of fields. The parts call each other in a circle: a chosen alternative is drawn as a schema
 * again, and the row of a field holds alternatives or child fields of its own. A schema may
 * contain itself, so the circle is broken in two ways: a depth is counted through alternatives
 * that follow each other directly, and deeper fields are built only on a click. References are
 * resolved against the viewed document at each level, just before that level is drawn.
 */
import { memo, type ReactNode, useState } from 'react'
import { ownMember, type Parameter } from '../../openapi/document'
import { ChevronRight } from '../../ui-kit/icons'
import { Markdown } from '../../ui-kit/markdown/markdown'
import { useExactDigits } from '../exact-digits'
import { useText } from '../localization'
import { type CompositionOption, compositionKind, compositionOptions } from '../model/composition'
import { constraintText, measureText, valueMeanings } from '../model/constraint-text'
import { displayValue } from '../model/display-value'
import { exampleTexts } from '../model/example-text'
import {
  allowsNull,
  innerSchema,
  parameterSchema,
  resolveViewSchema,
  type SchemaField,
  schemaFields,
} from '../model/schema-fields'
import { schemaTypeLabel } from '../model/schema-type'
import { listSpelling } from '../model/spelling'
import { useViewedDocument } from '../viewed-document'
import { CopyableFieldName } from './copyable-field-name'
import './schema.css'

/**
 * The first alternative opens by itself, so one that leads straight back to its own schema would
 * be drawn without end. Depths 0 to 11 are drawn; at 12 a note takes their place.
 */
const deepestAlternative = 12

interface SchemaViewProps {
  schema: unknown
  /** How many alternatives stand around this one, without a field between them. */
  depth?: number
}

export const SchemaView = memo(function SchemaView({ schema, depth = 0 }: SchemaViewProps) {
  const text = useText()
  const document = useViewedDocument()
  if (depth >= deepestAlternative)
    return <p className="kre-oas-muted">{text('Schema nesting limit reached.')}</p>
  const resolved = resolveViewSchema(schema, document)
  if (!resolved) return <p className="kre-oas-muted">{text('This schema could not be resolved.')}</p>
  const inner = innerSchema(resolved, document)
  // Alternatives and fields are both read from the inner schema, while description, type and
  // meanings start from the outer one. If there are alternatives, the fields found beside them are
  // not listed.
  const alternatives = compositionOptions(inner, document)
  const fields = schemaFields(inner, document)
  // Fields and alternatives speak for themselves; what holds them, or a plain value, needs a word.
  const needsType =
    inner !== resolved || allowsNull(resolved) || (alternatives.length === 0 && fields.length === 0)
  return (
    <>
      <Description text={resolved.description} />
      {needsType && (
        <div className="kre-oas-field-head">
          <TypeAndConstraints schema={resolved} />
        </div>
      )}
      <Meanings schema={resolved} />
      {alternatives.length > 0 ? (
        <Alternatives {...{ alternatives, depth }} kind={compositionKind(inner) ?? 'oneOf'} />
      ) : (
        fields.length > 0 && <Fields fields={fields} areChosen={depth > 0} />
      )}
    </>
  )
})

interface FieldsProps {
  fields: SchemaField[]
  /** They belong to one of several alternatives, and so may hold the same alternatives again, without end. */
  areChosen?: boolean
}

/**
 * Stops a circle that runs through fields. A field outside any alternative opens its first one;
 * that is drawn at depth 1, so the fields in it are chosen ones, and their own alternatives wait
 * for a click.
 */
function Fields({ fields, areChosen = false }: FieldsProps) {
  return (
    <ul className="kre-oas-fields">
      <FirstRows items={fields}>
        {(field) => <FieldRow key={field.name} field={field} isOpen={!areChosen} />}
      </FirstRows>
    </ul>
  )
}

/**
 * The size of the first batch and of each further one: of 1200 items 500 show, then 1000, then
 * all.
 */
const mostRows = 500

/**
 * The function has to give each item a key. The button for more comes in a list item, so the
 * caller puts a list around the whole.
 */
interface FirstRowsProps<Item> {
  items: readonly Item[]
  children: (item: Item) => ReactNode
}

/** Items of a list. Of thousands, only as many as somebody reads. */
export function FirstRows<Item>({ items, children }: FirstRowsProps<Item>) {
  const text = useText()
  // Belongs to the mounted list, not to its items: if other items arrive later, as many rows stay
  // open as before.
  const [count, setCount] = useState(mostRows)
  return (
    <>
      {items.slice(0, count).map(children)}
      {items.length > count && (
        <li>
          <button type="button" className="kre-oas-child-toggle" onClick={() => setCount(count + mostRows)}>
            {text('Show more')}
          </button>
        </li>
      )}
    </>
  )
}

interface FieldRowProps {
  field: SchemaField
  /** Whether the first of its alternatives shows at once. */
  isOpen: boolean
}

/**
 * No depth is handed on to the alternatives, so the count starts at 0 again below a field. From
 * there isOpen decides whether the drawing goes on by itself.
 */
function FieldRow({ field, isOpen }: FieldRowProps) {
  const document = useViewedDocument()
  const { name, schema, required } = field
  const inner = innerSchema(schema, document)
  const alternatives = compositionOptions(inner, document)
  return (
    <Row
      name={name}
      schema={schema}
      description={ownMember(schema, 'description')}
      examples={exampleTexts(schema, document)}
      required={required}
    >
      {alternatives.length > 0 ? (
        <Alternatives {...{ alternatives, isOpen }} kind={compositionKind(inner) ?? 'oneOf'} />
      ) : (
        <ChildFields schema={inner} />
      )}
    </Row>
  )
}

/**
 * The parameter needs a name, which is taken here without a check. Where it goes and how a list is
 * spelled share one badge, joined by a dot; if one is missing, the other stands alone, such as
 * "query".
 */
export function ParameterRow({ parameter }: { parameter: Parameter }) {
  const document = useViewedDocument()
  const schema = parameterSchema(parameter, document)
  return (
    <Row
      name={parameter.name!}
      schema={schema}
      description={parameter.description}
      examples={exampleTexts(schema, document, parameter)}
      place={[parameter.in, listSpelling(parameter, document)].filter(Boolean).join(' · ')}
      required={Boolean(parameter.required)}
      isDeprecated={parameter.deprecated === true}
    >
      <ChildFields schema={schema} />
    </Row>
  )
}

/**
 * The description is unknown because a document may hold anything there. The examples also serve
 * as React keys, so they have to differ from each other.
 */
interface RowProps {
  name: string
  schema: unknown
  description: unknown
  examples: string[]
  place?: string
  required: boolean
  isDeprecated?: boolean
  children: ReactNode
}

function Row({ name, schema, description, examples, place, required, isDeprecated, children }: RowProps) {
  const text = useText()
  const exact = useExactDigits()
  return (
    <li className="kre-oas-field">
      <div className="kre-oas-field-head">
        <CopyableFieldName name={name} />
        <TypeAndConstraints schema={schema} isDeprecated={isDeprecated} />
        {place && <span className="kre-oas-badge">{place}</span>}
        {required && <span className="kre-oas-badge kre-oas-badge-required">{text('required')}</span>}
      </div>
      <Description text={description} />
      <Meanings schema={schema} />
      {examples.length > 0 && (
        <p className="kre-oas-example">
          {text('Example')}
          {examples.map((example) => (
            <code key={example}>{exact(example)}</code>
          ))}
        </p>
      )}
      {children}
    </li>
  )
}

/**
 * For a value that is no string, or an empty one, this gives false, which React draws as nothing.
 * A half-written description thus costs only itself.
 */
const Description = ({ text }: { text: unknown }) =>
  typeof text === 'string' && text !== '' && <Markdown className="kre-oas-markdown" text={text} />

/** What the values stand for, where the document says so. */
function Meanings({ schema }: { schema: unknown }) {
  const document = useViewedDocument()
  const exact = useExactDigits()
  // The meanings come from the schema held inside, if there is one, so that a list explains the
  // values of its items.
  const values = valueMeanings(innerSchema(schema, document) ?? schema, document)
  if (values.length === 0) return null
  return (
    <ul className="kre-oas-meanings">
      <FirstRows items={values}>
        {({ value, title, description }) => (
          <li key={displayValue(value)}>
            <code>{exact(displayValue(value))}</code> {[title, description].filter(Boolean).join(' – ')}
          </li>
        )}
      </FirstRows>
    </ul>
  )
}

interface TypeProps {
  schema: unknown
  isDeprecated?: boolean
}

function TypeAndConstraints({ schema, isDeprecated = false }: TypeProps) {
  const document = useViewedDocument()
  const translate = useText()
  const exact = useExactDigits()
  const [isWhole, setIsWhole] = useState(false)
  const held = innerSchema(schema, document)
  // Compared by identity: if the schema holds no other, both calls have to return the same object.
  // Otherwise its constraints would appear twice, the second time after "each".
  const ofEach = held === resolveViewSchema(schema, document) ? undefined : held
  // Joins the schema's own constraints, the word for deprecated and the constraints of what it
  // holds, leaving out empty parts. With A on the outside and B inside, a deprecated one reads "A
  // deprecated each: B".
  const describe = (whole: boolean) => {
    const each = constraintText(ofEach, { whole, translate })
    const parts = [
      constraintText(schema, { whole, translate }),
      isDeprecated && translate('deprecated'),
      each && `${translate('each')}: ${each}`,
    ]
    return exact(parts.filter(Boolean).join(' '))
  }
  // Both lengths are made on every render, because only their difference tells whether something
  // was shortened. If they differ, a button switches between them; if not, plain text is enough,
  // or nothing when it is empty.
  const short = describe(false)
  const whole = describe(true)
  return (
    <>
      <span className="kre-oas-type">{translate(schemaTypeLabel(schema, document))}</span>
      {short !== whole ? (
        <button
          type="button"
          className="kre-oas-constraints"
          title={exact(measureText(schema))}
          aria-expanded={isWhole}
          onClick={() => setIsWhole(!isWhole)}
        >
          {isWhole ? whole : short}
        </button>
      ) : (
        short && (
          <span className="kre-oas-constraints" title={exact(measureText(schema))}>
            {short}
          </span>
        )
      )}
    </>
  )
}

/** Built only once they are opened, so that a schema may be endless. */
function ChildFields({ schema }: { schema: unknown }) {
  const text = useText()
  const [isOpen, setIsOpen] = useState(false)
  // Read even while closed, since without fields there is no button. This looks one level down;
  // the rows are built on opening, and closing drops them together with what was open inside.
  const fields = schemaFields(schema, useViewedDocument())
  // Has to stay below the hooks, which React needs in the same number and order on each render.
  if (fields.length === 0) return null
  return (
    <>
      <button
        type="button"
        className="kre-oas-child-toggle"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ChevronRight className="kr-directional" aria-hidden="true" />
        {text(isOpen ? 'Hide child parameters' : 'Show child parameters')}
      </button>
      {isOpen && <Fields fields={fields} />}
    </>
  )
}

interface AlternativesProps {
  alternatives: CompositionOption[]
  kind: string
  depth?: number
  isOpen?: boolean
}

/**
 * Shows one alternative at a time. The depth grows by one for the schema inside, and that schema
 * is keyed by its position, so choosing another starts it afresh instead of keeping rows opened in
 * the previous one.
 */
function Alternatives({ alternatives, kind, depth = 0, isOpen = true }: AlternativesProps) {
  // -1 means that none is chosen yet. isOpen counts only when this is first mounted, and a click
  // always chooses one, so it can't be closed again.
  const [chosen, setChosen] = useState(isOpen ? 0 : -1)
  // The list may have become shorter since the choice: with position 3 chosen and two left, the
  // last one, 1, is shown. -1 stays as it is, and so does an empty list, which gives -1 too.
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
      {index >= 0 && <SchemaView key={index} schema={alternatives[index]!.schema} depth={depth + 1} />}
    </div>
  )
}
