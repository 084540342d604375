/*
 * Shows what an operation accepts as its body: a card with the media types and a required or
 * optional badge, then the schemas, then further descriptions of the body that can be unfolded.
 * The list of media types is worked out first, and both the head of the card and the schemas are
 * fed from it.
 */
import { textOf } from '../../base/record'
import type { RequestBody } from '../../openapi/document'
import { bodyTypes } from '../../openapi/reading/body-types'
import { Markdown } from '../../ui-kit/markdown/markdown'
import { CodeValue } from '../code/code-value'
import { useText } from '../localization'
import { otherRequestBodies } from '../model/other-request-bodies'
import { useViewedDocument } from '../viewed-document'
import { BodySchemas, MediaTypes } from './body-schemas'
import { SectionHeader } from './section-header'
import { Unfolding } from './unfolding'

export function RequestBodySection({ body }: { body: RequestBody }) {
  const text = useText()
  // If this is empty, the head of the card still names 'application/json', while the schemas get
  // an empty object and the text about a missing schema.
  const types = bodyTypes(body.content)
  // Rebuilt from the list so that the schemas keep its selection and order. The assertions hold as
  // long as bodyTypes returns only keys of body.content, and nothing when that is absent.
  const content = Object.fromEntries(types.map((type) => [type, body.content![type]!]))
  // Only a literal true counts, so a missing value reads as optional.
  const isRequired = body.required === true
  return (
    <section>
      <SectionHeader
        title={text('Request body')}
        description={textOf(body.description) || text('The request body accepted by this endpoint.')}
      />
      <div className="kre-oas-card">
        <div className="kre-oas-card-head">
          <MediaTypes types={types.length > 0 ? types : ['application/json']} />
          <span className={`kre-oas-badge${isRequired ? ' kre-oas-badge-required' : ''}`}>
            {text(isRequired ? 'Required' : 'Optional')}
          </span>
        </div>
        <div className="kre-oas-card-body">
          <BodySchemas content={content}>{text('No schema is defined for this request body.')}</BodySchemas>
          {otherRequestBodies(useViewedDocument(), body).map(({ name, label, description, value }) => (
            <Unfolding key={name} title={label}>
              {description && <Markdown className="kre-oas-markdown" text={description} />}
              <CodeValue value={value} />
            </Unfolding>
          ))}
        </div>
      </div>
    </section>
  )
}
