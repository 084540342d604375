import type { NamedBody } from '../../openapi/edit/named-bodies'
import { NativeSelect } from '../../ui-kit/native-select'

interface BodySelectProps {
  label: string
  /** Those that the document names. */
  schemas: readonly string[]
  /** What it is called when none of them is chosen. */
  otherwise: string
  value: NamedBody | undefined
  onChange: (value: NamedBody | undefined) => void
}

export const nameOfBody = ({ schema, isList }: NamedBody): string => (isList ? `${schema}[]` : schema)

/** One of the schemas, or a list of it. */
export function BodySelect({ label, schemas, otherwise, value, onChange }: BodySelectProps) {
  const choices = schemas.flatMap((schema) => [
    { schema, isList: false },
    { schema, isList: true },
  ])
  return (
    <label>
      {label}
      <NativeSelect
        fluid
        value={value ? nameOfBody(value) : ''}
        onChange={({ target }) => onChange(choices.find((choice) => nameOfBody(choice) === target.value))}
      >
        <option value="">{otherwise}</option>
        {choices.map(nameOfBody).map((name) => name !== otherwise && <option key={name}>{name}</option>)}
      </NativeSelect>
    </label>
  )
}
