import { useText } from '../localization'
import { preferredMediaEntry } from '../model/media-type'
import type { ReferenceOperation } from '../model/operations'
import { resolveViewSchema } from '../model/schema-fields'
import { SchemaView } from '../schema/schema-view'
import { SectionHeader } from './section-header'

export function RequestBodySection({
  operation,
  document,
}: {
  operation: ReferenceOperation
  document: object
}) {
  const text = useText()
  const body = operation.requestBody
  if (!body) return null
  const [type, media] = preferredMediaEntry(body.content) ?? ['application/json']
  const schema = resolveViewSchema(media?.schema, document)
  return (
    <section>
      <SectionHeader
        title={text('Request body')}
        description={body.description || text('The request body accepted by this endpoint.')}
      />
      <div className="kre-oas-card">
        <div className="kre-oas-card-head">
          <code>{type}</code>
          <span className={`kre-oas-badge${body.required === true ? ' kre-oas-badge-required' : ''}`}>
            {text(body.required === true ? 'Required' : 'Optional')}
          </span>
        </div>
        <div className="kre-oas-card-body">
          {schema ? (
            <SchemaView schema={schema} document={document} />
          ) : (
            <p className="kre-oas-muted">{text('No schema is defined for this request body.')}</p>
          )}
        </div>
      </div>
    </section>
  )
}
