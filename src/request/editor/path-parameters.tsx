/*
 * Draws a block for each path parameter, with its settings and type beside a field for the value.
 * Nothing is stored here: an edit reports all values with one entry replaced. Values and problems
 * are both looked up by the key built from location and name, so the two always concern the same
 * field.
 */
import { useContext } from 'react'
import { useTranslation } from 'react-i18next'
import { plainMarkdown } from '../../base/plain-markdown'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import type { EditorVariable } from '../model/editor-variables'
import { parameterExample } from '../model/parameter-example'
import { parameterTypeLabel } from '../model/parameter-schema'
import { type ParameterValues, parameterKey } from '../model/saved-debug-request'
import { pathPlaceholders } from '../model/sending/url-parameters'
import { valueText } from '../model/value-text'
import { ParameterSettings } from '../parameters/parameter-settings'
import { SubmitRequest } from '../submit-request'
import { VariableTextEditor } from '../variable-text/variable-text-editor'

export interface PathParametersProps {
  parameters: readonly Parameter[]
  url?: string
  document?: OpenApiDocument
  variables: readonly EditorVariable[]
  /** What is wrong with a value, by its key. */
  problems: ReadonlyMap<string, string>
  readOnly: boolean
  /**
   * The first argument is the object as it stands in parameters, since the owner finds it by
   * identity.
   */
  onChange: (parameter: Parameter, changed: Parameter) => void
  values: ParameterValues
  onValuesChange: (values: ParameterValues) => void
}

/** What stands for the placeholders of the URL. */
export function PathParameters(props: PathParametersProps) {
  const { parameters, url, document, variables, problems, readOnly, values, onValuesChange } = props
  const { t } = useTranslation()
  // May be undefined, and Enter then does not submit.
  const send = useContext(SubmitRequest)
  // Placeholders count in the path only. For /users/{id}?sort={order} the address is /users/{id},
  // so a path parameter named order gets the alert.
  const address = url?.split('?')[0]
  return (
    <div className="kr-path-parameters">
      {parameters.map((parameter) => {
        const name = parameter.name ?? ''
        // A field without an entry shows an example, which enters the values only when edited. An
        // emptied field keeps its empty string, so the example does not come back while somebody
        // deletes text.
        const key = parameterKey('path', name)
        // An unknown type is left out of the label. OpenAPI demands that path parameters are
        // required, so the label says so without looking at the flag.
        const type = parameterTypeLabel(parameter, document)
        return (
          <div key={name} className="kr-path-parameter">
            <div>
              <b>{name}</b>
              <ParameterSettings
                isTabStop
                parameter={parameter}
                document={document}
                disabled={readOnly}
                label={t('debug.parameterTable.configureRow', { name })}
                onChange={(changed) => props.onChange(parameter, changed)}
              />
              <small>
                {[type === 'unknown' ? '' : type, t('debug.parameterTable.required')]
                  .filter(Boolean)
                  .join(' · ')}
              </small>
              {parameter.description && <p>{plainMarkdown(parameter.description)}</p>}
            </div>
            <div>
              <VariableTextEditor
                variant="field"
                minHeight={28}
                expansionMode="overlay"
                ariaLabel={t('request.parameters.pathField', { name })}
                invalid={problems.has(key)}
                value={valueText(values[key]?.value ?? parameterExample(parameter, document))}
                variables={variables}
                readOnly={readOnly}
                submitOnEnter={send !== undefined}
                onSubmit={send}
                onChange={(value) => onValuesChange({ ...values, [key]: { value, enabled: true } })}
              />
              {problems.has(key) && <p role="alert">{problems.get(key)}</p>}
              {address !== undefined && !pathPlaceholders(address).includes(name) && (
                <p role="alert">{t('debug.pathPlaceholderMissing', { name })}</p>
              )}
            </div>
          </div>
        )
      })}
    </div>
  )
}
