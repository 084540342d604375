import type { Response } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import { useText } from '../localization'
import type { ReferenceOperation } from '../model/operations'
import { compareStatus, statusKind } from '../model/response-status'
import { resolveViewSchema } from '../model/schema-fields'
import { viewerProtocolOf } from '../model/viewer-protocol'
import { SchemaView } from '../schema/schema-view'
import { SectionHeader } from './section-header'

const rpc = {
  title: 'Transport response metadata',
  description:
    'OpenAPI transport metadata; these HTTP codes are not RPC result or error codes. See the response schema above.',
}
const headers: Partial<Record<Protocol, typeof rpc>> = {
  grpc: rpc,
  mcp: rpc,
  websocket: {
    title: 'Handshake responses',
    description: 'Connection handshake outcomes. Message payloads are documented separately above.',
  },
}
const plain = { title: 'Responses', description: 'Possible responses returned by this endpoint.' }

export function ResponsesSection({
  operation,
  document,
}: {
  operation: ReferenceOperation
  document: object
}) {
  const text = useText()
  const { title, description } = headers[viewerProtocolOf(operation.raw)] ?? plain
  const responses = [...operation.responses].sort(([a], [b]) => compareStatus(a, b))
  return (
    <section>
      <SectionHeader title={text(title)} description={text(description)} count={responses.length} />
      {responses.map(([status, response]) => (
        <ResponseCard key={status} status={status} response={response} document={document} />
      ))}
    </section>
  )
}

interface ResponseCardProps {
  status: string
  response: Response
  document: object
}

function ResponseCard({ status, response, document }: ResponseCardProps) {
  const text = useText()
  const contents = Object.entries(response.content ?? {})
  return (
    <div className="kre-oas-card kre-oas-response">
      <div className="kre-oas-card-head">
        <span className={`kre-oas-status kre-oas-status-${statusKind(status)}`}>
          {text(status === 'default' ? 'Other' : status)}
        </span>
        <span className="kre-oas-response-description">
          {response.description || text('No description provided.')}
        </span>
        {contents.map(([type]) => (
          <code key={type}>{type}</code>
        ))}
      </div>
      <div className="kre-oas-card-body">
        {response.content ? (
          contents.map(([type, media]) => {
            const schema = resolveViewSchema(media?.schema, document)
            return schema && <SchemaView key={type} schema={schema} document={document} />
          })
        ) : (
          <p className="kre-oas-muted">{text('No response body is documented.')}</p>
        )}
      </div>
    </div>
  )
}
