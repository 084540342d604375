/*
 * Shows the draft's parameters for one location in an editable table and merges the edited rows
 * back into the full list. The location is local state; the parameters themselves stay in the
 * draft. Entries that are references never become rows: they are listed below the table and pass
 * through each edit unchanged.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isRecord, listOf } from '../../base/record'
import type { Parameter } from '../../openapi/document'
import { ParametersTable } from '../../request/parameters/parameters-table'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import type { SectionProps } from './section-props'

const locations = ['query', 'path', 'header', 'cookie'] as const

/** The parameters of one place at a time. What they refer to is edited where it stands. */
export function ParametersSection({ draft, document, onChange }: SectionProps) {
  const { t } = useTranslation()
  // Keeps the same array while the draft's list is the same, so that `rows` does not change its
  // identity with every render.
  const parameters = useMemo(
    () => listOf(draft.parameters).filter(isRecord) as Parameter[],
    [draft.parameters],
  )
  const own = parameters.filter(({ $ref }) => $ref === undefined)
  // Opens where the first parameter of the operation's own stands: if that is a header, on
  // `header`. With none, or with an `in` outside the four locations, it is `query`. This is worked
  // out on mounting only, so later edits do not move the user.
  const [location, setLocation] = useState<string>(
    () => locations.find((each) => each === own[0]?.in) ?? 'query',
  )
  const isHere = (parameter: Parameter) => parameter.in === location && parameter.$ref === undefined
  const rows = useMemo(() => parameters.filter(isHere), [parameters, location])

  // The table knows only its own rows, so everything else has to be put back here. The edited rows
  // go last: with `query` open, [path id, query page, header trace] becomes [id, trace, page].
  // Order within a location is kept. A path row that is not marked required gets `required: true`
  // on the way.
  const replaceRows = (next: Parameter[]) =>
    onChange({
      ...draft,
      parameters: [...parameters.filter((parameter) => !isHere(parameter)), ...next.map(asRequired)],
    })

  return (
    <>
      <SegmentedControl
        ariaLabel={t('scanFlow.parameterLocation')}
        value={location}
        onValueChange={setLocation}
        options={locations.map((value) => ({
          value,
          label: `${value} (${own.filter((parameter) => parameter.in === value).length})`,
        }))}
      />
      {rows.length === 0 && <p>{t('scanFlow.emptyParameters')}</p>}
      <ParametersTable
        key={location}
        mode="design"
        parameters={rows}
        onChange={replaceRows}
        autoAppendLocation={location}
        document={document}
        showType
        showRequired
        showDescription
      />
      {parameters.map(({ $ref }) => $ref && <code key={$ref}>{$ref}</code>)}
    </>
  )
}

/** No path can do without one of its parts. */
const asRequired = (parameter: Parameter): Parameter =>
  parameter.in === 'path' && !parameter.required ? { ...parameter, required: true } : parameter
