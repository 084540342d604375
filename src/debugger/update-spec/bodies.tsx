/*
 * Offers a choice of schema for the request body and the response body of an operation. The bodies
 * that the operation has now only word the option of choosing no schema; the choices themselves
 * live in `value`, and the parent stores them through `onChange`.
 */
import { useTranslation } from 'react-i18next'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { bodiesOf, type NamedBodies } from '../../openapi/edit/named-bodies'
import { BodySelect, nameOfBody } from '../add-request/body-select'
import { takesBody } from '../add-request/takes-body'

interface BodiesProps {
  document: OpenApiDocument
  operation: Operation
  method: string
  schemas: readonly string[]
  value: NamedBodies
  onChange: (value: NamedBodies) => void
}

/** What goes out and comes back: as the operation says now, or one of the document's schemas. */
export function Bodies({ document, operation, method, schemas, value, onChange }: BodiesProps) {
  const { t } = useTranslation()
  const now = bodiesOf(document, operation)
  // `part` is the key into both `now` and `value`, so each select changes its own member and the
  // spread keeps the other.
  const select = (part: keyof NamedBodies, label: string) => {
    const known = now[part]
    // Three cases: no body at all, a body without a schema name, and a named one.
    const otherwise =
      known === undefined
        ? t('debug.schemaEditor.none')
        : known === 'unnamed'
          ? t('addToSpec.bodyStays')
          : nameOfBody(known)
    return (
      <BodySelect
        label={label}
        schemas={schemas}
        otherwise={otherwise}
        value={value[part]}
        onChange={(body) => onChange({ ...value, [part]: body })}
      />
    )
  }
  // For a method that takes no body the first select is missing, but `value.requestBody` stays as
  // it was.
  return (
    <div className="kr-add-request-bodies">
      {takesBody(method) && select('requestBody', t('apiOverview.requestBody'))}
      {select('responseBody', t('scenario.responseBody'))}
    </div>
  )
}
