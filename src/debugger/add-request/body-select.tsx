/*
 * Renders a select in which each schema can be picked as itself or as a list, with one more entry
 * that opens a dialog for designing a new schema. The option text doubles as the key: it is built
 * from a body and later matched against the same strings to find the body again. A designed schema
 * comes back through the dialog's close callback.
 */
import { lazy, Suspense, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import type { NamedBody } from '../../openapi/edit/named-bodies'
import { NativeSelect } from '../../ui-kit/native-select'

const DocumentSchemasDialog = lazy(() => import('../../schema-designer/document/document-schemas-dialog'))

interface BodySelectProps {
  label: string
  /** Those that the document names. */
  schemas: readonly string[]
  /** What it is called when none of them is chosen. */
  otherwise: string
  value: NamedBody | undefined
  onChange: (value: NamedBody | undefined) => void
}

/**
 * A list of Pet reads "Pet[]", a single one "Pet".
 */
export const nameOfBody = ({ schema, isList }: NamedBody): string => (isList ? `${schema}[]` : schema)

/** No schema can have this name. */
const another = '+'

/** One of the schemas, or a list of it; one that is still missing is designed on the way. */
export function BodySelect({ label, schemas, otherwise, value, onChange }: BodySelectProps) {
  const { t } = useTranslation()
  const [designing, setDesigning] = useState<{ documentId: string; known: readonly string[] }>()
  const [isApproached, setApproached] = useState(false)
  const choices = schemas.flatMap((schema) => [
    { schema, isList: false },
    { schema, isList: true },
  ])
  // Until the select is approached, only the chosen body is an option, which is enough to display
  // the value without rendering two options for each schema.
  const shown = isApproached ? choices : value ? [value] : []
  function choose(name: string) {
    const { documentId } = getActiveSpec()
    if (name === another && documentId) setDesigning({ documentId, known: schemas })
    else onChange(choices.find((choice) => nameOfBody(choice) === name))
  }
  function take(name: string | undefined) {
    // Compared with the names from when the dialog opened, so closing it without a name, or with
    // one known before, leaves the value alone.
    if (name !== undefined && !designing!.known.includes(name)) onChange({ schema: name, isList: false })
    setDesigning(undefined)
  }
  return (
    <>
      <label>
        {label}
        <NativeSelect
          fluid
          value={value ? nameOfBody(value) : ''}
          onChange={({ target }) => choose(target.value)}
          onApproach={() => setApproached(true)}
        >
          <option value="">{otherwise}</option>
          {shown.map(nameOfBody).map((name) => name !== otherwise && <option key={name}>{name}</option>)}
          <option value={another}>{t('schemaTree.newSchemaElsewhere')}</option>
        </NativeSelect>
      </label>
      <Suspense>
        {designing && <DocumentSchemasDialog documentId={designing.documentId} beginsNew onClose={take} />}
      </Suspense>
    </>
  )
}
