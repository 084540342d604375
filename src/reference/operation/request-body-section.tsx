import { textOf } from '../../base/record'
import type { RequestBody } from '../../openapi/document'
import { useText } from '../localization'
import { preferredMediaEntry } from '../model/media-type'
import { BodySchemas, MediaTypes } from './body-schemas'
import { SectionHeader } from './section-header'

export function RequestBodySection({ body }: { body: RequestBody }) {
  const text = useText()
  const [type, media] = preferredMediaEntry(body.content) ?? ['application/json', {}]
  const content = { [type]: media, ...body.content }
  const isRequired = body.required === true
  return (
    <section>
      <SectionHeader
        title={text('Request body')}
        description={textOf(body.description) || text('The request body accepted by this endpoint.')}
      />
      <div className="kre-oas-card">
        <div className="kre-oas-card-head">
          <MediaTypes types={Object.keys(content)} />
          <span className={`kre-oas-badge${isRequired ? ' kre-oas-badge-required' : ''}`}>
            {text(isRequired ? 'Required' : 'Optional')}
          </span>
        </div>
        <div className="kre-oas-card-body">
          <BodySchemas content={content}>{text('No schema is defined for this request body.')}</BodySchemas>
        </div>
      </div>
    </section>
  )
}
