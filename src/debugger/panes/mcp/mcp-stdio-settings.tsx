/*
 * Edits the command, arguments, working directory and environment of a local MCP program. It keeps
 * no state: values come from `config`, and each edit goes out through `onChange` as a patch.
 * Commands and variable names come from the policy, so nothing else can be picked here. Arguments
 * stand one per line: two lines become a list of two, and an empty field becomes an empty list
 * instead of one empty argument.
 */
import { useTranslation } from 'react-i18next'
import { isRecord, type JsonObject, textOf } from '../../../base/record'
import { isSecretName } from '../../../base/secret-name'
import { SecretInput } from '../../../request/auth-panel/secret-input'
import { Notice } from '../../../ui-kit/notice'
import { Select } from '../../../ui-kit/select'
import { TextArea } from '../../../ui-kit/text-area'
import { TextInput } from '../../../ui-kit/text-input'
import './mcp-stdio-settings.css'
import type { KnownPolicy } from './stdio-policy'

export interface McpStdioSettingsProps {
  config: JsonObject
  /**
   * Receives only the key that was edited; the caller has to merge it into the rest of the config.
   */
  onChange: (patch: JsonObject) => void
  policy: KnownPolicy | undefined
  disabled: boolean
}

/** Which program an MCP request starts, among those that the user has allowed. */
export function McpStdioSettings({ config, onChange, policy, disabled }: McpStdioSettingsProps) {
  const { t } = useTranslation()
  // An undefined policy counts as not allowed: the warning shows and the command cannot be chosen
  // until a policy arrives.
  const isAllowed = policy?.enabled === true
  // A missing or malformed `env` becomes an empty object, so the destructuring below works.
  const env = isRecord(config.env) ? config.env : {}
  // Shown as a hint below the working directory; the typed path is not compared with them here.
  const roots = policy?.allowCwdRoots ?? []
  return (
    <div className="kr-stdio">
      <Notice variant={isAllowed ? 'info' : 'warning'}>
        {t(isAllowed ? 'debug.stdio.hint' : 'debug.stdio.unavailable')}
        {!isAllowed && policy?.path && <code>{policy.path}</code>}
      </Notice>
      <div>
        <span>{t('debug.stdio.command')}</span>
        <Select
          fluid
          ariaLabel={t('debug.stdio.command')}
          options={[
            { value: '', label: t('debug.stdio.choose') },
            ...(policy?.allowCommands ?? []).map((command) => ({ value: command, label: command })),
          ]}
          value={textOf(config.command)}
          onValueChange={(command) => onChange({ command })}
          disabled={disabled || !isAllowed}
        />
      </div>
      <label>
        <span>{t('debug.stdio.args')}</span>
        <TextArea
          rows={3}
          value={Array.isArray(config.args) ? config.args.join('\n') : ''}
          onChange={({ target }) => onChange({ args: target.value ? target.value.split('\n') : [] })}
          disabled={disabled}
        />
      </label>
      <label>
        <span>{t('debug.stdio.cwd')}</span>
        <TextInput
          value={textOf(config.cwd)}
          onChange={({ target }) => onChange({ cwd: target.value })}
          disabled={disabled}
        />
        {roots.length > 0 && <small>{roots.join(' · ')}</small>}
      </label>
      {policy && policy.allowEnv.length > 0 && (
        <details>
          <summary>{t('debug.stdio.env')}</summary>
          {policy.allowEnv.map((name) => {
            // Takes this variable out of the rest, so that it can be replaced or left out below.
            const { [name]: value = '', ...others } = env
            // The patch carries the whole `env`, because merging replaces that key as a unit.
            // Empty text drops the variable: with A=1 and B=2, clearing A sends only B=2.
            const set = (text: string) => onChange({ env: text ? { ...others, [name]: text } : others })
            return (
              <div key={name}>
                <span>{name}</span>
                {isSecretName(name) ? (
                  <SecretInput value={textOf(value)} onChange={set} ariaLabel={name} readOnly={disabled} />
                ) : (
                  <TextInput
                    aria-label={name}
                    value={textOf(value)}
                    onChange={({ target }) => set(target.value)}
                    disabled={disabled}
                  />
                )}
              </div>
            )
          })}
        </details>
      )}
    </div>
  )
}
