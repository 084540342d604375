/*
 * A button that opens a popover with the settings of one parameter, on one tab its schema and on
 * the other its location, flags, description and serialization. No draft is kept: each edit is a
 * patch that Settings merges into the current parameter and passes to onChange at once. The owner
 * must hand the changed parameter back, or the fields show the old state. Closing therefore
 * neither saves nor discards anything.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { RefusedTexts } from '../../documents/records/refused-texts'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { InlineSchemaEditor } from '../../schema-designer/form/inline-schema-editor'
import { SettingsPanel, settingsPopover } from '../../schema-designer/form/settings-panel'
import { SchemaEditorLabelsProvider } from '../../schema-designer/labels/designer-labels'
import { useSchemaEditorLabels } from '../../schema-designer/labels/use-schema-editor-labels'
import { IconButton } from '../../ui-kit/icon-button'
import { Settings2 } from '../../ui-kit/icons'
import { LinesInput } from '../../ui-kit/lines-input'
import { NativeSelect } from '../../ui-kit/native-select'
import { Popover } from '../../ui-kit/popover'
import { Switch } from '../../ui-kit/switch'
import { Tabs } from '../../ui-kit/tabs'
import { TextInput } from '../../ui-kit/text-input'
import './parameter-settings.css'

/**
 * Written into the parameter as they stand; an option without a value attribute uses its text as
 * the value.
 */
const locations = ['query', 'header', 'path', 'cookie', 'querystring']

export interface ParameterSettingsProps {
  /**
   * The single source of what the fields show; nothing here copies it into state.
   */
  parameter: Parameter
  /** The root of the schema's references. */
  document?: OpenApiDocument
  /**
   * The button still opens the panel, so that the settings can be read, but no edit gets out.
   */
  disabled: boolean
  /** Of the button. */
  label: string
  /** In a table arrow keys lead to it. */
  isTabStop?: boolean
  /**
   * Receives the complete parameter, not just what changed.
   */
  onChange: (parameter: Parameter) => void
}

/** All that a row has no room for. */
export function ParameterSettings({ label, isTabStop = false, ...props }: ParameterSettingsProps) {
  // Both the open state and the place of the popover: the clicked button while open, undefined
  // while closed. The settings are mounted only in between.
  const [anchor, setAnchor] = useState<HTMLElement>()
  return (
    <>
      <IconButton
        className="kr-parameter-settings-button"
        icon={<Settings2 />}
        label={label}
        tabIndex={isTabStop ? 0 : -1}
        aria-haspopup="dialog"
        aria-expanded={anchor !== undefined}
        onClick={(event) => setAnchor(event.currentTarget)}
      />
      {anchor && (
        <Popover
          anchor={anchor}
          onClose={() => setAnchor(undefined)}
          className={settingsPopover}
          ariaLabel={label}
        >
          <RefusedTexts of={`${props.parameter.in} ${props.parameter.name}`}>
            <Settings {...props} />
          </RefusedTexts>
        </Popover>
      )}
    </>
  )
}

/**
 * Lives only while the popover is open and turns the patches of both tabs into whole parameters.
 */
function Settings({
  parameter,
  document,
  disabled,
  onChange,
}: Omit<ParameterSettingsProps, 'label' | 'isTabStop'>) {
  const { t } = useTranslation()
  // The one way out for edits, so the check for disabled holds here even if a field should still
  // report a change. A key that is patched with undefined overwrites the old value.
  const change = (patch: Partial<Parameter>) => {
    if (!disabled) onChange({ ...parameter, ...patch })
  }
  // A parameter with content has no schema to edit here, so a note replaces the editor and the
  // content stays untouched. A missing schema is edited as an empty one.
  const schema = parameter.content ? (
    <p>{t('debug.parameterTable.contentPreserved')}</p>
  ) : (
    <InlineSchemaEditor
      nested
      schema={parameter.schema ?? {}}
      fullSchema={document}
      disabled={disabled}
      onChange={(next) => change({ schema: next })}
    />
  )
  const pages = [
    { value: 'schema', label: t('debug.parameterTable.tabSchema'), content: schema },
    {
      value: 'parameter',
      label: t('debug.parameterTable.tabParameter'),
      content: <ParameterForm parameter={parameter} disabled={disabled} change={change} />,
    },
  ]
  // The labels have to surround the panel, since the schema editor is rendered somewhere below it.
  return (
    <SchemaEditorLabelsProvider labels={useSchemaEditorLabels()}>
      <SettingsPanel title={parameter.name || t('debug.parameterTable.settingsTitle')}>
        <Tabs pages={pages} />
      </SettingsPanel>
    </SchemaEditorLabelsProvider>
  )
}

interface ParameterFormProps {
  parameter: Parameter
  disabled: boolean
  /**
   * Takes only the keys that change; Settings adds the rest of the parameter.
   */
  change: (patch: Partial<Parameter>) => void
}

function ParameterForm({ parameter, disabled, change }: ParameterFormProps) {
  const { t } = useTranslation()
  const isPath = parameter.in === 'path'
  // A flag that is absent shows as off, because only true counts as on. For a path parameter,
  // required is shown as on whatever is stored and cannot be switched.
  const toggle = (key: 'required' | 'explode' | 'allowReserved', isOn = parameter[key] === true) => {
    const label = t(`debug.parameterTable.${key}`)
    return (
      <div className="kr-parameter-settings-row">
        {label}
        <Switch
          size="xs"
          label={label}
          checked={isOn}
          disabled={disabled || (key === 'required' && isPath)}
          onChange={(checked) => change({ [key]: checked })}
        />
      </div>
    )
  }
  // Moving from query to path sets required to true, and moving on from path to header sets it to
  // undefined. From query to header it keeps what it was. An emptied style becomes undefined, so
  // that the default of the location applies again, while an emptied description stays an empty
  // text.
  return (
    <div className="kr-parameter-form">
      <label>
        {t('debug.parameterTable.location')}
        <NativeSelect
          size="xs"
          fluid
          value={parameter.in}
          disabled={disabled}
          onChange={({ target: { value } }) =>
            // Those of a path always are; elsewhere nobody has asked for that.
            change({ in: value, required: value === 'path' || (isPath ? undefined : parameter.required) })
          }
        >
          {locations.map((location) => (
            <option key={location}>{location}</option>
          ))}
        </NativeSelect>
      </label>
      {toggle('required', isPath || parameter.required === true)}
      <label>
        {t('debug.parameterTable.description')}
        <LinesInput
          size="xs"
          value={parameter.description ?? ''}
          disabled={disabled}
          onChange={(event) => change({ description: event.target.value })}
        />
      </label>
      <details>
        <summary>{t('debug.parameterTable.serialization')}</summary>
        <label>
          {t('debug.parameterTable.serializationStyle')}
          <TextInput
            size="xs"
            value={parameter.style ?? ''}
            placeholder={t('debug.parameterTable.defaultForLocation')}
            disabled={disabled}
            onChange={(event) => change({ style: event.target.value || undefined })}
          />
        </label>
        {toggle('explode')}
        {toggle('allowReserved')}
      </details>
    </div>
  )
}
