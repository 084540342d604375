import { useTranslation } from 'react-i18next'
import type { JsonObject } from '../../base/record'
import { A2A_METHODS, defaultA2ARequestBody } from '../../request/model/a2a'
import { Button } from '../../ui-kit/button'
import { NativeSelect } from '../../ui-kit/native-select'
import './a2a-configuration.css'

export interface A2AConfigurationProps {
  /** The operation's "x-a2a" object. */
  config: JsonObject
  onChange: (config: JsonObject) => void
  /** Gets a body that fits the chosen method. */
  onExample?: (body: string) => void
  readOnly?: boolean
}

const bindings = { JSONRPC: 'JSON-RPC', 'HTTP+JSON': 'REST · HTTP + JSON', GRPC: 'gRPC' }

/** How an agent is spoken to. */
export function A2AConfiguration({ config, onChange, onExample, readOnly }: A2AConfigurationProps) {
  const { t } = useTranslation()
  const version = config.version === '0.3' ? '0.3' : '1.0'
  const choices = {
    version: { value: version, options: { '1.0': 'A2A 1.0', '0.3': 'A2A 0.3' } },
    binding: {
      value: config.binding ?? 'JSONRPC',
      options: version === '0.3' ? { JSONRPC: bindings.JSONRPC } : bindings,
    },
    method: {
      value: config.method ?? A2A_METHODS[version][0],
      options: Object.fromEntries(A2A_METHODS[version].map((method) => [method, method])),
    },
  }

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
            value={String(value)}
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
        <Button
          disabled={readOnly}
          onClick={() => onExample(JSON.stringify(defaultA2ARequestBody(config), null, 2))}
        >
          {t('a2a.example')}
        </Button>
      )}
    </div>
  )
}
