/*
 * Lists the responses of an operation as cards in order of status, under a heading worded for its
 * protocol. The section decides which cards begin open, and each card then keeps that state for
 * itself. A card resolves the headers and links of its response against the viewed document, and
 * becomes foldable only if there is something to unfold.
 */
import { useState } from 'react'
import { isRecord, textOf } from '../../base/record'
import type { Parameter, Response } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import { follow } from '../../openapi/references/resolve-reference'
import { Markdown } from '../../ui-kit/markdown/markdown'
import { useText } from '../localization'
import type { ReferenceOperation } from '../model/operations'
import { responseLinks } from '../model/response-links'
import { compareStatus, statusKind } from '../model/response-status'
import { viewerProtocolOf } from '../model/viewer-protocol'
import { ParameterRow } from '../schema/schema-view'
import { useViewedDocument } from '../viewed-document'
import { BodySchemas, MediaTypes } from './body-schemas'
import { SectionHeader } from './section-header'

/**
 * Shared by the protocols whose own results are described apart from the HTTP status codes.
 */
const rpc = {
  title: 'Transport response metadata',
  description:
    'OpenAPI transport metadata; these HTTP codes are not RPC result or error codes. See the response schema above.',
}
/**
 * Holds only the protocols that need other words; the rest fall back to plain.
 */
const headers: Partial<Record<Protocol, typeof rpc>> = {
  grpc: rpc,
  mcp: rpc,
  websocket: {
    title: 'Handshake responses',
    description: 'Connection handshake outcomes. Message payloads are documented separately above.',
  },
}
const plain = { title: 'Responses', description: 'Possible responses returned by this endpoint.' }

export function ResponsesSection({ operation }: { operation: ReferenceOperation }) {
  const text = useText()
  // For 'mcp' this picks the rpc texts; 'graphql' has no entry, so the lookup gives undefined and
  // plain is used.
  const { title, description } = headers[viewerProtocolOf(operation.raw)] ?? plain
  // Copied first because sort works in place and would reorder the list held by the operation. The
  // order also matters for what begins open: with 200 before 404, the 200 opens and the 404 stays
  // closed, but a lone 404 opens because it is first. A response whose single content type is
  // 'text/event-stream' begins closed in either case.
  const responses = [...operation.responses].sort(([a], [b]) => compareStatus(a, b))
  return (
    <section>
      <SectionHeader title={text(title)} description={text(description)} count={responses.length} />
      {responses.map(([status, response], position) => (
        <ResponseCard
          key={status}
          status={status}
          response={response}
          // Errors mostly say the same everywhere: a line for each is enough until it is looked for.
          startsOpen={(position === 0 || statusKind(status) === 'success') && !holdsOnlyEvents(response)}
        />
      ))}
    </section>
  )
}

/** They stand above, with the stream. */
const holdsOnlyEvents = ({ content = {} }: Response): boolean =>
  Object.keys(content).join() === 'text/event-stream'

interface ResponseCardProps {
  status: string
  response: Response
  /**
   * Read once, as the initial state. A later change of this prop leaves a mounted card as the
   * reader has set it.
   */
  startsOpen: boolean
}

function ResponseCard({ status, response, startsOpen }: ResponseCardProps) {
  const text = useText()
  const [isOpen, setIsOpen] = useState(startsOpen)
  // Absent and empty differ: without content the head says that no body is documented, while an
  // empty object still counts as content and makes the card foldable.
  const { content } = response
  const document = useViewedDocument()
  // Both lists are resolved before the card is drawn, as their lengths decide below whether it can
  // be unfolded at all.
  const headers = responseHeaders(response, document)
  const links = responseLinks(response, document)
  // Used by both forms of the card. The status 'default' is shown as "Other", yet its colour class
  // is still derived from the original key.
  const head = (
    <>
      <span className={`kre-oas-status kre-oas-status-${statusKind(status)}`}>
        {text(status === 'default' ? 'Other' : status)}
      </span>
      <Markdown
        className="kre-oas-response-description"
        text={textOf(response.description) || text('No description provided.')}
      />
      {content ? (
        <MediaTypes types={Object.keys(content)} />
      ) : (
        <span className="kre-oas-muted">{text('No response body is documented.')}</span>
      )}
    </>
  )
  // With nothing beneath the head, a plain box avoids a fold that would open onto emptiness.
  if (!content && headers.length === 0 && links.length === 0) {
    return <div className="kre-oas-card kre-oas-card-head">{head}</div>
  }
  // The browser toggles the element itself, so onToggle copies its state back into React. The body
  // is built only while open, which spares the work for schemas nobody looks at.
  return (
    <details
      className="kre-oas-card kre-oas-response"
      open={isOpen}
      onToggle={(event) => setIsOpen(event.currentTarget.open)}
    >
      <summary className="kre-oas-card-head">{head}</summary>
      {isOpen && (
        <div className="kre-oas-card-body">
          {content && (
            <BodySchemas content={content}>
              {text('No response example or schema is documented.')}
            </BodySchemas>
          )}
          {headers.length > 0 && (
            <>
              <h4>{text('Headers')}</h4>
              <ul className="kre-oas-fields">
                {headers.map((header) => (
                  <ParameterRow key={header.name} parameter={header} />
                ))}
              </ul>
            </>
          )}
          {links.length > 0 && (
            <>
              <h4>{text('Links')}</h4>
              <ul className="kre-oas-links">
                {links.map(({ name, target, parameters, description }) => (
                  <li key={name}>
                    <bdi dir="ltr">
                      <code>{name}</code> → <code>{target}</code>
                    </bdi>
                    {parameters.map(([key, value]) => (
                      <code key={key}>{`${key} = ${value}`}</code>
                    ))}
                    {description && <Markdown className="kre-oas-markdown" text={description} />}
                  </li>
                ))}
              </ul>
            </>
          )}
        </div>
      )}
    </details>
  )
}

/** They are described like parameters, but for their names. */
const responseHeaders = (response: Response, document: object): Parameter[] =>
  Object.entries(response.headers ?? {}).flatMap(([name, entry]) => {
    // An entry may be a reference instead of the header itself, so it is resolved first.
    const header = follow(entry, document)
    // What does not resolve to an object is dropped. The name comes last, so the key of the map
    // wins over a name inside the header.
    return isRecord(header) ? [{ ...header, name }] : []
  })
