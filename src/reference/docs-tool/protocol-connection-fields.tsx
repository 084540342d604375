import { useTranslation } from 'react-i18next'
import { type JsonObject, textOf } from '../../base/record'
import { A2AConfiguration } from '../../tools/a2a/a2a-configuration'
import { TextInput } from '../../ui-kit/text-input'

interface ProtocolConnectionFieldsProps {
  /** The operation's "x-a2a" object. */
  config: JsonObject
  onChange: (config: JsonObject) => void
  readOnly: boolean
}

/** Where an agent listens and how it is spoken to: for its readers that is part of the documentation. */
export function ProtocolConnectionFields({ config, onChange, readOnly }: ProtocolConnectionFieldsProps) {
  const { t } = useTranslation()
  return (
    <div className="kr-protocol-connection">
      <label>
        <span>{t('apiOverview.fieldEndpoint')}</span>
        <TextInput
          disabled={readOnly}
          value={textOf(config.endpoint)}
          onChange={({ target }) => onChange({ ...config, endpoint: target.value })}
        />
      </label>
      <A2AConfiguration config={config} onChange={onChange} readOnly={readOnly} />
    </div>
  )
}
