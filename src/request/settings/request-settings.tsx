/*
 * Draws the settings of one request as labelled rows in cards and hands each edit to the parent as
 * a complete new settings object. It keeps no state: the values come in as props, and a change
 * shows once the parent passes it back. The rows are first built in one record keyed by setting,
 * then the protocol decides which of them are shown. Whether the desktop bridge is there decides
 * which transport rows can be edited.
 */
import { Fragment, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type texts from '../../locales/en/debug.json'
import type { Protocol } from '../../openapi/operation-protocol'
import { longestTimeoutMs, mostRedirects } from '../../platform/settings/app-settings'
import { BoundedNumberInput } from '../../platform/settings/forms/bounded-number-input'
import {
  SettingsCard,
  SettingsRow,
  SettingsSectionLabel,
  SettingsToggle,
} from '../../platform/settings/forms/settings-controls'
import { Notice } from '../../ui-kit/notice'
import { Select } from '../../ui-kit/select'
import type { RunnerSettings } from '../model/runner-settings'

/**
 * Binary: 1024 × 1024 bytes. Typing 2.7 stores 2,831,155 bytes, which divides back to 2.6999998…
 * and is shown as 2.7 after rounding to six places.
 */
const megabyte = 1_048_576
/** Without the traces of rounding to whole bytes: who types 2.7 must not see 2.69999980926. */
const inMegabytes = (bytes: number) => Number((bytes / megabyte).toFixed(6))

/**
 * `auto` has no label of its own because its name is translated. The select spreads each entry
 * over that translated label, so the two fixed labels win over it.
 */
const httpVersions = [
  { value: 'http1', label: 'HTTP/1.1' },
  { value: 'http2', label: 'HTTP/2' },
  { value: 'auto' },
]

/**
 * Taken from the English texts, so a key that is absent there fails type checking.
 */
type Text = keyof typeof texts.reqSettings
/** What a row says: its name, and a sentence about it. */
type Told = { [Name in Text]: `${Name}Desc` extends Text ? Name : never }[Text]

export interface RequestSettingsProps {
  value: RunnerSettings
  /**
   * Gets the whole settings object, not just the part that changed.
   */
  onChange: (settings: RunnerSettings) => void
  /** What the request really travels over. */
  protocol: Protocol
  disabled?: boolean
}

/** How this one request is sent. */
export function RequestSettings({ value, onChange, protocol, disabled = false }: RequestSettingsProps) {
  const { t } = useTranslation()
  // In the browser the HTTP version, redirect and cookie rows are disabled, and so is the TLS
  // switch of HTTP-based protocols. The limits stay editable.
  const onDesktop = window.protocolApi !== undefined
  // Event streams and A2A get the same transport card as plain HTTP; GraphQL gets the TLS row
  // alone.
  const isHttp = protocol === 'http' || protocol === 'sse' || protocol === 'a2a'
  // Merges into the current `value`, so settings without a row on screen keep what they had.
  const change = (patch: Partial<RunnerSettings>) => onChange({ ...value, ...patch })
  const text = (key: Text) => t(`debug.reqSettings.${key}`)

  const row = (name: Told, control: ReactNode) => (
    <SettingsRow label={text(name)} description={text(`${name}Desc`)}>
      {control}
    </SettingsRow>
  )
  // The key serves three ends: the value that is read, the field that is patched, and the name by
  // which the input can be found.
  const number = (key: 'timeoutMs' | 'maxStreamMs' | 'maxEvents' | 'maxRedirects', props: NumberProps) => (
    <SettingNumberInput
      {...props}
      value={value[key]}
      setting={key}
      onCommit={(amount) => change({ [key]: amount })}
    />
  )
  // `name` picks the texts and `key` the setting; they differ for `tls` and `strictSSL`. `isOff`
  // comes on top of the general `disabled`. The marker is set only on the TLS switch of HTTP-based
  // protocols; `undefined` leaves the attribute out.
  const toggle = (name: Told, key: 'strictSSL' | 'followRedirects' | 'disableCookies', isOff = false) =>
    row(
      name,
      <span data-request-setting={key === 'strictSSL' && isHttp ? 'tls' : undefined}>
        <SettingsToggle
          label={text(name)}
          checked={value[key]}
          disabled={disabled || isOff}
          onChange={(isOn) => change({ [key]: isOn })}
        />
      </span>,
    )

  // All settings, in the order in which they stand.
  const controls: Record<keyof RunnerSettings, ReactNode> = {
    timeoutMs: row(
      'timeout',
      number('timeoutMs', {
        min: 0,
        max: longestTimeoutMs,
        unit: 'ms',
        ariaLabel: text('timeoutAria'),
        disabled,
      }),
    ),
    maxStreamMs: row(
      'stream',
      number('maxStreamMs', {
        min: 1,
        max: longestTimeoutMs,
        unit: 'ms',
        ariaLabel: text('streamAria'),
        disabled,
      }),
    ),
    maxEvents: row(
      'events',
      number('maxEvents', { min: 1, max: 100_000, ariaLabel: text('events'), disabled }),
    ),
    maxResponseSize: row(
      'responseSize',
      <SettingNumberInput
        value={inMegabytes(value.maxResponseSize)}
        min={1 / megabyte}
        max={32}
        step="any"
        unit="MB"
        setting="maxResponseSize"
        ariaLabel={text('responseSizeAria')}
        disabled={disabled}
        onCommit={(size) => change({ maxResponseSize: Math.round(size * megabyte) })}
      />,
    ),
    protocolVersion: row(
      'httpVersion',
      <Select
        ariaLabel={text('httpVersion')}
        value={value.protocolVersion}
        disabled={disabled || !onDesktop}
        options={httpVersions.map((version) => ({ label: text('httpVersionAuto'), ...version }))}
        onValueChange={(version) => change({ protocolVersion: version as RunnerSettings['protocolVersion'] })}
      />,
    ),
    followRedirects: toggle('followRedirects', 'followRedirects', !onDesktop),
    maxRedirects:
      value.followRedirects &&
      row(
        'maxRedirects',
        number('maxRedirects', {
          min: 0,
          max: mostRedirects,
          ariaLabel: text('maxRedirects'),
          disabled: disabled || !onDesktop,
        }),
      ),
    strictSSL: toggle('tls', 'strictSSL', isHttp && !onDesktop),
    disableCookies: toggle('cookies', 'disableCookies', !onDesktop),
  }

  // What is not taken out here lands in the transport card, in the order of the record above, so a
  // new limit must be named on this line too. With redirects off, `maxRedirects` is `false` and
  // draws nothing.
  const { timeoutMs, maxStreamMs, maxEvents, maxResponseSize, ...transport } = controls

  return (
    <>
      <SettingsSectionLabel>{text('limitsTitle')}</SettingsSectionLabel>
      <SettingsCard>
        {timeoutMs}
        {['sse', 'grpc', 'a2a'].includes(protocol) && maxStreamMs}
        {protocol !== 'http' && maxEvents}
        {maxResponseSize}
      </SettingsCard>
      {protocol === 'graphql' && <SettingsCard>{transport.strictSSL}</SettingsCard>}
      {isHttp && (
        <>
          <SettingsSectionLabel>{text('transportTitle')}</SettingsSectionLabel>
          <SettingsCard>
            {Object.entries(transport).map(([name, control]) => (
              <Fragment key={name}>{control}</Fragment>
            ))}
          </SettingsCard>
          {!onDesktop && (
            <Notice className="kr-request-settings-notice" title={t('request.settings.desktopOnly')}>
              {t('request.settings.desktopOnlyText')}
            </Notice>
          )}
        </>
      )}
    </>
  )
}

interface NumberProps {
  min: number
  max: number
  step?: 'any'
  unit?: 'ms' | 'MB'
  ariaLabel: string
  disabled: boolean
}

interface SettingNumberInputProps extends NumberProps {
  value: number
  /** The name by which a failed request finds it. */
  setting: string
  /**
   * Speaks in the unit on display: the response size arrives in megabytes, and its caller turns it
   * into bytes.
   */
  onCommit: (value: number) => void
}

/**
 * Keeps the unit and the marker for itself; value, bounds, step and `disabled` pass straight on to
 * the input.
 */
function SettingNumberInput({ unit, setting, ariaLabel, onCommit, ...rest }: SettingNumberInputProps) {
  return (
    <span className="kr-settings-number">
      <BoundedNumberInput
        {...rest}
        data-request-setting={setting}
        aria-label={ariaLabel}
        onValueChange={onCommit}
      />
      {unit}
    </span>
  )
}
