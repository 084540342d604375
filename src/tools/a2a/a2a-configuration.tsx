/*
 * Edits how an agent is called: protocol version, binding and method, with a body template and the
 * agent's card below. It keeps no state of its own; each control reads `config` and hands a
 * changed copy to `onChange`, so the owner must pass that copy back for the change to show. The
 * three lists are drawn from one table, `choices`, whose keys serve as names in the configuration
 * and in the translated labels alike.
 */
import { useTranslation } from 'react-i18next'
import type { JsonObject } from '../../base/record'
import { A2A_METHODS, writtenA2AVersion } from '../../request/model/a2a'
import { NativeSelect } from '../../ui-kit/native-select'
import { AgentCard } from './agent-card'
import { BodyTemplate } from './body-template'
import './a2a-configuration.css'

interface A2AConfigurationProps {
  /** The operation's "x-a2a" object. */
  config: JsonObject
  onChange: (config: JsonObject) => void
  /** Gets a body that fits the chosen method. */
  onExample?: (body: string) => void
  readOnly?: boolean
}

/** How an agent is spoken to, and what it says of itself. */
export function A2AConfiguration({ config, onChange, onExample, readOnly = false }: A2AConfigurationProps) {
  const { t } = useTranslation()
  // Whatever isn't 0.3 is treated as 1.0, so `version` can index `A2A_METHODS` directly.
  const version = writtenA2AVersion(config) === '0.3' ? '0.3' : '1.0'
  const bindings =
    version === '0.3'
      ? { JSONRPC: 'JSON-RPC' }
      : { JSONRPC: 'JSON-RPC', 'HTTP+JSON': 'REST · HTTP + JSON', GRPC: t('a2a.grpcDesktop') }
  // Anything may stand in the document.
  const written = (name: string, otherwise: string) =>
    typeof config[name] === 'string' ? config[name] : otherwise
  // A value that isn't a string gives way to the default, so `binding: 5` is shown as `JSONRPC`.
  // The configuration itself stays unchanged until the user chooses something.
  const choices = {
    version: { value: version, options: { '1.0': 'A2A 1.0', '0.3': 'A2A 0.3' } },
    binding: { value: written('binding', 'JSONRPC'), options: bindings },
    method: {
      value: written('method', A2A_METHODS[version][0]),
      options: Object.fromEntries(A2A_METHODS[version].map((method) => [method, method])),
    },
  }

  // Methods and bindings depend on the version, so changing it sets all three in one call. From
  // 1.0 with `GRPC` to 0.3, the binding becomes `JSONRPC` and the method the first of 0.3; towards
  // 1.0 the binding is kept. Separate calls would each start from the same old `config` and undo
  // one another.
  function choose(name: string, value: string) {
    if (name !== 'version') return onChange({ ...config, [name]: value })
    const binding = value === '0.3' ? 'JSONRPC' : config.binding
    onChange({ ...config, version: value, binding, method: A2A_METHODS[value as typeof version][0] })
  }
  return (
    <div className="kr-a2a">
      {Object.entries(choices).map(([name, { value, options }]) => (
        <label key={name}>
          <span>{t(`a2a.${name}`)}</span>
          <NativeSelect
            fluid
            value={value}
            disabled={readOnly}
            onChange={(event) => choose(name, event.target.value)}
          >
            {Object.entries(options).map(([option, label]) => (
              <option key={option} value={option}>
                {label}
              </option>
            ))}
          </NativeSelect>
        </label>
      ))}
      {onExample && (
        <BodyTemplate
          // A template of another method is of no use.
          key={`${version} ${choices.binding.value} ${choices.method.value}`}
          config={config}
          onExample={onExample}
          readOnly={readOnly}
        />
      )}
      <AgentCard config={config} onChange={onChange} readOnly={readOnly} canVerify={version !== '0.3'} />
      <details>
        <summary>{t('a2a.help')}</summary>
        <p>{t('a2a.bodyHint')}</p>
        <p>{t('a2a.hint')}</p>
      </details>
    </div>
  )
}
