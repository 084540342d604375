/*
 * Lists the requests that the API itself sends, one card for each callback. Method and path stay
 * in sight, while the description, parameters, body and responses go into an unfolding part titled
 * with the summary. A callback has the shape of any other operation, so the same components draw
 * its parts.
 */
import { Markdown } from '../../ui-kit/markdown/markdown'
import { useText } from '../localization'
import { incomingHint, type ReferenceOperation } from '../model/operations'
import { ParameterRow } from '../schema/schema-view'
import { MethodLabel } from './method-label'
import { RequestBodySection } from './request-body-section'
import { ResponsesSection } from './responses-section'
import { SectionHeader } from './section-header'
import { Unfolding } from './unfolding'

/** What the API sends on account of an operation, for whoever builds the receiver. */
export function CallbacksSection({ callbacks }: { callbacks: ReferenceOperation[] }) {
  const text = useText()
  // Method and path together make the key, so two methods at one path stay apart. Parameters are
  // keyed by place and name for the same reason: a header and a query parameter may both be called
  // "id".
  return (
    <section>
      <SectionHeader title={text('Callbacks')} description={text(incomingHint)} count={callbacks.length} />
      {callbacks.map((callback) => (
        <div key={`${callback.method} ${callback.path}`} className="kre-oas-card">
          <div className="kre-oas-card-head">
            <MethodLabel method={callback.method} />
            <code>{callback.path}</code>
          </div>
          <div className="kre-oas-card-body">
            <Unfolding title={callback.summary}>
              {callback.description && <Markdown className="kre-oas-markdown" text={callback.description} />}
              {callback.parameters.length > 0 && (
                <ul className="kre-oas-fields">
                  {callback.parameters.map((parameter) => (
                    <ParameterRow key={`${parameter.in}:${parameter.name}`} parameter={parameter} />
                  ))}
                </ul>
              )}
              {callback.requestBody && <RequestBodySection body={callback.requestBody} />}
              <ResponsesSection operation={callback} />
            </Unfolding>
          </div>
        </div>
      ))}
    </section>
  )
}
