/*
 * Draws one parameter as a table row: switch, drag handle and checkbox, then name and value, then
 * the columns that are asked for. The row keeps no state of its own; edits leave through actions
 * and choose under the row's id and come back as new props. In request mode the value is the saved
 * one, with the parameter's example standing in until there is one; in design mode it is the
 * example itself. The blank last row shares this code but has only its editors.
 */
import { memo, useContext, useMemo } from 'react'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { changeSchemaType } from '../../schema-designer/model/change-schema-type'
import { Checkbox } from '../../ui-kit/checkbox'
import { TriangleAlert } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { stepByArrow } from '../../ui-kit/step-by-arrow'
import { Switch } from '../../ui-kit/switch'
import type { EditorVariable } from '../model/editor-variables'
import { parameterExample } from '../model/parameter-example'
import { isBlank, type ParameterRow } from '../model/parameter-rows'
import { parameterHint, parameterTypeLabel } from '../model/parameter-schema'
import type { ParameterValue } from '../model/saved-debug-request'
import { isSent } from '../model/sent-parameter'
import { valueText } from '../model/value-text'
import { SubmitRequest } from '../submit-request'
import type { ReorderMark } from '../use-reorder'
import { VariableTextEditor } from '../variable-text/variable-text-editor'
import { ParameterSettings } from './parameter-settings'
import type { RowTexts } from './use-row-texts'

/**
 * The order of the choices in the type list. TypeCell also looks up the first word of a type label
 * here.
 */
const types = ['string', 'integer', 'number', 'boolean', 'array', 'object', 'null'] as const

export interface ParameterRowViewProps {
  /**
   * Its id names the row in every callback, so edits do not depend on the row's place.
   */
  row: ParameterRow
  /** Its place in the table, from 0. */
  place: number
  /**
   * Undefined until something is saved for this parameter; the row then shows the example.
   */
  entry: ParameterValue | undefined
  /**
   * Decides which value is shown, whether the switch exists, and whether the type can be changed.
   */
  mode: 'request' | 'design'
  isChosen: boolean
  mark: ReorderMark | undefined
  document?: OpenApiDocument
  variables?: readonly EditorVariable[]
  /**
   * Also the text that is read out and shown as a tooltip on the warning sign.
   */
  problem?: string | undefined
  readOnly: boolean
  showType: boolean
  showRequired: boolean
  showDescription: boolean
  /** In the column of descriptions; else it stands below the value. */
  showHint: boolean
  t: RowTexts
  /**
   * Shared by the rows, which is why each call takes an id. The memo below skips a redraw only
   * while this object and the other props stay identical.
   */
  actions: {
    changeParameter: (id: string, parameter: Parameter) => void
    changeValue: (id: string, change: Partial<ParameterValue>) => void
  }
  choose: (id: string, isChosen: boolean) => void
}

/** One stop of the Tab key, its value or the name that it still lacks. Arrow keys lead to the rest. */
export const ParameterRowView = memo(function ParameterRowView(props: ParameterRowViewProps) {
  const { row, place, entry, mode, isChosen, mark, document, variables, problem, readOnly, actions, t } =
    props
  // Undefined where nobody provides a way to submit; Enter then does not submit from the editors.
  const send = useContext(SubmitRequest)
  const { id, parameter } = row
  const name = parameter.name ?? ''
  // A blank row has nothing yet to send, drag, choose or configure, so those controls are left out
  // and the Tab key stops at its name instead of its value.
  const isNew = isBlank(row)
  const isPath = parameter.in === 'path'
  const example = useMemo(() => parameterExample(parameter, document), [parameter, document])
  const hint = mode === 'request' && !isNew ? parameterHint(parameter, document) : ''
  // Compares with undefined, so a value that was emptied to '' stays empty and the example does
  // not come back.
  const value = mode === 'request' && entry?.value !== undefined ? entry.value : example
  // Spreads the patch over the whole parameter, because changeParameter takes a complete one.
  const change = (patch: Partial<Parameter>) => actions.changeParameter(id, { ...parameter, ...patch })
  // What the name and the value editor have in common. Design mode lets an editor grow within the
  // row, request mode over it.
  const field = {
    minHeight: 28,
    maxFocusedHeight: 360,
    expansionMode: mode === 'design' ? 'inline' : 'overlay',
    variables,
    readOnly,
    submitOnEnter: send !== undefined,
    onSubmit: send,
  } as const

  // Flags end in "|| undefined" because React leaves out an undefined attribute but would write
  // "false" for a data attribute. The head is row 1 for screen readers, so place 0 has the row
  // index 2. The switch saves the shown value along with its state, so an example that was only
  // displayed becomes the saved value. Cells must come in the order of the table's visible
  // columns.
  return (
    <tr
      data-item={place}
      data-mark={mark}
      data-problem={problem !== undefined || undefined}
      data-off={(mode === 'request' && !isNew && !isSent(parameter, entry)) || undefined}
      data-empty={(mode === 'request' && valueText(value) === '') || undefined}
      aria-rowindex={place + 2}
      onKeyDownCapture={stepByArrow}
    >
      <td>
        {!isNew && (
          <span className="kr-parameters-select">
            {mode === 'request' && (
              <Switch
                tabIndex={-1}
                size="xs"
                label={t('debug.parameterTable.includeRow', { name })}
                title={t(
                  isPath
                    ? 'debug.parameterTable.pathParametersRequired'
                    : 'debug.parameterTable.includeInRequest',
                )}
                checked={isSent(parameter, entry)}
                disabled={isPath || readOnly}
                onChange={(enabled) => actions.changeValue(id, { value, enabled })}
              />
            )}
            <button
              type="button"
              className="kr-drag-handle"
              tabIndex={-1}
              draggable={!readOnly}
              disabled={readOnly}
              title={t('debug.parameterTable.dragToReorder')}
              aria-label={t('debug.parameterTable.dragRow', { name })}
            />
            <Checkbox
              tabIndex={-1}
              aria-label={t(
                name ? 'debug.parameterTable.selectRow' : 'debug.parameterTable.selectUnnamedParameter',
                { name },
              )}
              checked={isChosen}
              onChange={(event) => props.choose(id, event.target.checked)}
            />
          </span>
        )}
      </td>
      <td>
        <span className="kr-parameters-cell">
          <VariableTextEditor
            {...field}
            value={name}
            placeholder={t('debug.parameterTable.namePlaceholder')}
            ariaLabel={t(name ? 'debug.parameterTable.nameField' : 'debug.parameterTable.name', { name })}
            isTabStop={isNew}
            onChange={(next) => change({ name: next })}
          />
          {!isNew && (
            <ParameterSettings
              parameter={parameter}
              document={document}
              disabled={readOnly}
              label={t('debug.parameterTable.configureRow', { name })}
              onChange={(changed) => actions.changeParameter(id, changed)}
            />
          )}
        </span>
      </td>
      <td>
        <span className="kr-parameters-cell">
          <VariableTextEditor
            {...field}
            allowLineBreaks
            value={valueText(value)}
            invalid={problem !== undefined}
            placeholder={t('debug.parameterTable.valuePlaceholder')}
            ariaLabel={t(name ? 'debug.parameterTable.valueField' : 'debug.parameterTable.value', { name })}
            isTabStop={!isNew}
            onChange={(next) => actions.changeValue(id, { value: next })}
          />
          {problem && (
            <span className="kr-parameters-problem" role="img" aria-label={problem} title={problem}>
              <TriangleAlert />
            </span>
          )}
        </span>
        {hint && !props.showHint && (
          <small className="kr-parameters-hint" title={hint}>
            {hint}
          </small>
        )}
      </td>
      {props.showType && <td>{isNew ? null : <TypeCell {...props} />}</td>}
      {props.showRequired && (
        <td>
          {!isNew &&
            t(
              isPath || parameter.required
                ? 'debug.parameterTable.required'
                : 'debug.parameterTable.optional',
            )}
        </td>
      )}
      {props.showHint && (
        <td className="kr-parameters-about" title={hint}>
          {hint}
        </td>
      )}
      {props.showDescription && (
        <td title={parameter.description}>{parameter.description || (isNew ? '' : '—')}</td>
      )}
    </tr>
  )
})

/**
 * Plain text wherever the type cannot be edited here: in a request, in a read-only table, and for
 * a parameter that is described by content instead of a schema.
 */
function TypeCell({ row: { id, parameter }, mode, document, readOnly, actions, t }: ParameterRowViewProps) {
  const label = parameterTypeLabel(parameter, document)
  if (mode === 'request' || readOnly || parameter.content) return label
  // A label such as 'string (uuid)' is matched by 'string'. A label that starts with none of the
  // types gives undefined.
  const type = types.find((each) => each === label.split(' (')[0])
  // Without a match the value '' selects the disabled option, which shows the label or asks for a
  // type, and cannot be chosen again. The matching option carries the full label, so the closed
  // list still shows the detail in brackets.
  return (
    <NativeSelect
      size="xs"
      fluid
      aria-label={t('debug.parameterTable.typeField', { name: parameter.name ?? '' })}
      value={type ?? ''}
      onChange={(event) =>
        actions.changeParameter(id, {
          ...parameter,
          schema: changeSchemaType(event.target.value as (typeof types)[number], parameter.schema),
        })
      }
    >
      {!type && (
        <option value="" disabled>
          {label === 'unknown' ? t('debug.parameterTable.selectType') : label}
        </option>
      )}
      {types.map((each) => (
        <option key={each} value={each}>
          {each === type ? label : each}
        </option>
      ))}
    </NativeSelect>
  )
}
