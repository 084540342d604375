/*
 * Describes the part of an operation that its protocol adds to HTTP: connection facts, the
 * contracts of request and response, and example messages. The settings are read once from the raw
 * operation, and the protocol then selects titles, contract labels and the facts to show. Values
 * from the settings are treated as unknown, so they pass through display helpers or checks before
 * they are drawn. Plain HTTP operations produce nothing.
 */
import { isValidElement } from 'react'
import { type JsonObject, textOf } from '../../base/record'
import type { Protocol } from '../../openapi/operation-protocol'
import { writtenMessage } from '../../request/model/message-group'
import { CodeValue } from '../code/code-value'
import { useText } from '../localization'
import { displayValue } from '../model/display-value'
import type { ReferenceOperation } from '../model/operations'
import { eventSchema, protocolSettings, viewerProtocolOf } from '../model/viewer-protocol'
import { SchemaView } from '../schema/schema-view'
import { ProtocolMark } from './protocol-mark'
import './protocol.css'

/**
 * Leaving out 'http' makes the compiler demand an entry in both tables below for each other
 * protocol, and a new one added to Protocol is reported there.
 */
type OtherProtocol = Exclude<Protocol, 'http'>

const titles: Record<OtherProtocol, string> = {
  grpc: 'Service definition',
  websocket: 'Connection and messages',
  graphql: 'GraphQL operation',
  a2a: 'A2A agent',
  mcp: 'MCP server',
  sse: 'Event stream',
}

/**
 * The first label belongs to what the client sends and the second to what it receives;
 * ProtocolDetails takes them apart by position.
 */
const contracts: Record<OtherProtocol, [request: string, response: string]> = {
  grpc: ['Request schema', 'Response schema'],
  websocket: ['Client → server message fields', 'Server → client message fields'],
  graphql: ['Variables schema', 'Result schema'],
  a2a: ['Request schema', 'Response schema'],
  mcp: ['Request schema', 'Response schema'],
  sse: ['Request schema', 'Event payload schema'],
}

/** What plain HTTP has no words for: the connection, its messages and their contracts. */
export function ProtocolDetails({ operation }: { operation: ReferenceOperation }) {
  const text = useText()
  const protocol = viewerProtocolOf(operation.raw)
  // Also narrows the type, without which the lookups in titles and contracts would not compile.
  if (protocol === 'http') return null
  const settings = protocolSettings(operation.raw, protocol)
  const [requestTitle, responseTitle] = contracts[protocol]
  // The first that is neither null nor undefined wins, so variablesSchema hides inputSchema if
  // both are set. With ?? a schema of false, which JSON Schema allows, is kept and not skipped as
  // it would be with ||.
  const request =
    settings.variablesSchema ?? settings.argumentsSchema ?? settings.requestSchema ?? settings.inputSchema
  // The event schema comes last and is read from the raw operation, not from the settings.
  const response = settings.responseSchema ?? settings.outputSchema ?? eventSchema(operation.raw)
  // A stream is asked for with parameters and a body, which have sections of their own.
  const hasRequest = (request ?? undefined) !== undefined || !(operation.requestBody || protocol === 'sse')
  // The request contract is shown if a schema was found, null counting as none. Without one, a
  // 'grpc' operation that has no request body still gets the box, which then says that nothing is
  // documented; with a request body, or for 'sse', the box is left out. The response contract is
  // always drawn.
  return (
    <section className="kre-oas-protocol">
      <h3>
        <ProtocolMark protocol={protocol} /> {text(titles[protocol])}
      </h3>
      <Facts protocol={protocol} settings={settings} path={operation.path} />
      <div className="kre-oas-contracts">
        {hasRequest && <Contract title={requestTitle} schema={request} />}
        <Contract title={responseTitle} schema={response} />
      </div>
      {Array.isArray(settings.messages) &&
        settings.messages.map((message, position) => (
          <MessageDetails key={position} message={message} position={position} />
        ))}
    </section>
  )
}

interface FactsProps {
  protocol: OtherProtocol
  settings: JsonObject
  /**
   * Stands in for the address wherever the settings give none.
   */
  path: string
}

/**
 * The fallbacks use || on purpose of the result: an empty string in the settings counts as not
 * given, just like a missing value, and the path or a default is shown.
 */
function Facts({ protocol, settings, path }: FactsProps) {
  const text = useText()
  switch (protocol) {
    case 'websocket':
      return (
        <>
          <Address value={settings.url || path} />
          <p>
            {text(
              'Bidirectional connection. Client messages and server messages have separate contracts; captured examples do not define required fields.',
            )}
          </p>
          {Boolean(settings.subprotocols) && <Detail title="Subprotocols" value={settings.subprotocols} />}
        </>
      )
    // The call type is the first non-empty text of kind and callKind, else 'unary'. Underscores
    // become spaces before the lookup, so 'server_streaming' is looked up as 'server streaming'.
    case 'grpc':
      return (
        <>
          <Address value={settings.address || path} />
          <FactList
            facts={{
              Service: settings.service || text('Not configured'),
              Method: settings.method || text('Not configured'),
              'Call type': text(
                (textOf(settings.kind) || textOf(settings.callKind) || 'unary').replaceAll('_', ' '),
              ),
              Definition: settings.reflection ? text('Server reflection') : 'Protocol Buffers',
            }}
          />
          <Detail
            title="Protocol Buffers definition"
            value={settings.proto || settings.protoText}
            language="protobuf"
          />
        </>
      )
    case 'graphql':
      return (
        <>
          <Address value={settings.endpoint || path} />
          <Detail title="Operation" value={settings.query} language="graphql" />
          <Detail title="Variables example" value={settings.variables} />
          <p>
            {text(
              'Responses may contain data, errors, or both. HTTP success does not imply GraphQL success.',
            )}
          </p>
        </>
      )
    // Addresses are wrapped in code elements here, which FactList passes through untouched; the
    // other facts are plain values that it formats.
    case 'a2a':
      return (
        <>
          <FactList
            facts={{
              Version: settings.version || '1.0',
              Binding: settings.binding || 'JSONRPC',
              Endpoint: <code>{displayValue(settings.endpoint || path)}</code>,
              Method: settings.method || 'SendMessage',
              'Agent Card URL': <code>{displayValue(settings.agentCardUrl || text('Not configured'))}</code>,
            }}
          />
          <p>
            {text(
              'Agent-to-agent messages, tasks and artifacts. An HTTP success may contain a JSON-RPC error. Stream disconnect does not cancel the remote task.',
            )}
          </p>
          <Detail title="Agent Card" value={settings.agentCard} />
          <Detail title="Request example" value={settings.example} />
        </>
      )
    // A server may be given by an endpoint or by a command, and the endpoint wins. The arguments
    // use ??, so an empty object is still shown as the example and does not give way to params.
    case 'mcp':
      return (
        <>
          <FactList
            facts={{
              Transport: settings.transport || 'Streamable HTTP',
              Server: <code>{displayValue(settings.endpoint || settings.command || path)}</code>,
              Method: settings.method || 'tools/list',
            }}
          />
          <Detail title="Arguments / parameters example" value={settings.arguments ?? settings.params} />
        </>
      )
    // Has no address or facts of its own: parameters and body have their sections, and the event
    // payload follows as the response contract.
    case 'sse':
      return (
        <p>
          {text(
            'Server-sent events · text/event-stream · server → client. Event payloads are described below; the request parameters configure the stream.',
          )}
        </p>
      )
  }
}

const Address = ({ value }: { value: unknown }) => (
  <p className="kre-oas-address">
    <code>{displayValue(value)}</code>
  </p>
)

/**
 * The keys serve both as React keys and as the English texts to translate, so callers write them
 * as they should read.
 */
function FactList({ facts }: { facts: Record<string, unknown> }) {
  const text = useText()
  return (
    <dl className="kre-oas-facts">
      {Object.entries(facts).map(([name, value]) => (
        <div key={name}>
          <dt>{text(name)}</dt>
          <dd>{isValidElement(value) ? value : displayValue(value)}</dd>
        </div>
      ))}
    </dl>
  )
}

interface ContractProps {
  title: string
  /**
   * Null and undefined mean undocumented. Other values, including false and an empty object, go to
   * SchemaView.
   */
  schema: unknown
}

function Contract({ title, schema }: ContractProps) {
  const text = useText()
  return (
    <div className="kre-oas-contract">
      <h4>{text(title)}</h4>
      {schema === undefined || schema === null ? (
        <p className="kre-oas-muted">
          {text('Not documented. Define the fields, required values and examples in the specification.')}
        </p>
      ) : (
        <SchemaView schema={schema} />
      )}
    </div>
  )
}

interface MessageDetailsProps {
  /**
   * Comes straight from the messages array, whose entries are not checked before writtenMessage
   * reads them.
   */
  message: unknown
  position: number
}

/**
 * If writtenMessage gives nothing, the empty object leaves each field undefined, so the first
 * message is titled "Message 1" with the type 'text' and no details.
 */
function MessageDetails({ message, position }: MessageDetailsProps) {
  const { name, type, description, requestSchema, responseSchema, body, response } =
    writtenMessage(message) ?? ({} as JsonObject)
  // Only the first message begins open. The two schemas are compared with undefined alone, so one
  // that is null still gets a box saying that it is not documented.
  return (
    <details className="kre-oas-detail" open={position === 0}>
      <summary>
        {textOf(name) || `Message ${position + 1}`} <small>{textOf(type) || 'text'}</small>
      </summary>
      {textOf(description) && <p>{textOf(description)}</p>}
      {requestSchema !== undefined && <Contract title="Message request schema" schema={requestSchema} />}
      {responseSchema !== undefined && <Contract title="Message response schema" schema={responseSchema} />}
      <Detail title="Sent message example" value={body} />
      <Detail title="Received message example" value={response} />
    </details>
  )
}

interface DetailProps {
  title: string
  /**
   * Nothing is drawn for undefined, null or an empty string, so callers can pass a setting without
   * checking it.
   */
  value: unknown
  language?: string
}

function Detail({ title, value, language = 'json' }: DetailProps) {
  const text = useText()
  // Compared one by one because 0 and false are real examples that a plain truth check would hide.
  if (value === undefined || value === null || value === '') return null
  return (
    <details className="kre-oas-detail" open>
      <summary>{text(title)}</summary>
      <CodeValue value={value} language={language} />
    </details>
  )
}
