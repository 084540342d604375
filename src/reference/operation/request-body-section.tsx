import { useText } from '../localization'
import { preferredMediaEntry } from '../model/media-type'
import type { ReferenceOperation } from '../model/operations'
import { BodySchemas, MediaTypes } from './body-schemas'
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
  const [type, media] = preferredMediaEntry(body.content) ?? ['application/json', {}]
  const content = { [type]: media, ...body.content }
  const isRequired = body.required === true
  return (
    <section>
      <SectionHeader
        title={text('Request body')}
        description={body.description || text('The request body accepted by this endpoint.')}
      />
      <div className="kre-oas-card">
        <div className="kre-oas-card-head">
          <MediaTypes types={Object.keys(content)} />
          <span className={`kre-oas-badge${isRequired ? ' kre-oas-badge-required' : ''}`}>
            {text(isRequired ? 'Required' : 'Optional')}
          </span>
        </div>
        <div className="kre-oas-card-body">
          <BodySchemas content={content} document={document}>
            {text('No schema is defined for this request body.')}
          </BodySchemas>
        </div>
      </div>
    </section>
  )
}
