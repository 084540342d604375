/*
 * Draws the contract found in an operation's protocol extension. Its members are split up: schemas
 * and messages get parts of their own, known connection names become rows of a list, and whatever
 * is left is printed as JSON under the advanced settings. Inside a `WordKeeperContext`, addresses
 * and typed content go through `OpenText`, so that single words can be kept, and the typed parts
 * start open.
 */
import { type ReactNode, useContext, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { plainMarkdown } from '../../base/plain-markdown'
import { isRecord, type JsonObject, textOf } from '../../base/record'
import type { Operation } from '../../openapi/document'
import { OpenText, WordKeeperContext } from './open-text'

/**
 * The order decides when several match: an operation with both `x-grpc` and `x-mcp` is taken for
 * grpc.
 */
const protocols = ['websocket', 'grpc', 'graphql', 'mcp', 'a2a'] as const
type ContractProtocol = (typeof protocols)[number]

/** The protocol of an operation that is a contract of its own and not a HTTP exchange. */
export const contractProtocolOf = (operation: Operation): ContractProtocol | undefined =>
  protocols.find((name) => operation['x-protocol'] === name || Object.hasOwn(operation, `x-${name}`))

/**
 * This table also sorts the members: a name listed here becomes a connection row, any other goes
 * to the advanced part.
 */
const connectionTextKeys: Record<string, string> = {
  address: 'apiOverview.fieldAddress',
  url: 'apiOverview.fieldConnectionUrl',
  endpoint: 'apiOverview.fieldEndpoint',
  service: 'apiOverview.fieldService',
  method: 'apiOverview.fieldMethod',
  operationName: 'apiOverview.fieldOperationName',
  kind: 'apiOverview.callType',
  callKind: 'apiOverview.callType',
  reflection: 'apiOverview.serverReflection',
}
/**
 * Of the connection rows only these are offered word by word; the others are plain text.
 */
const addresses = new Set(['address', 'url', 'endpoint'])
const callTextKeys: Record<string, string> = {
  unary: 'apiOverview.callUnary',
  server_streaming: 'apiOverview.callServerStream',
  client_streaming: 'apiOverview.callClientStream',
  bidi_streaming: 'apiOverview.callBidiStream',
}

interface ProtocolContractProps {
  operation: Operation
  protocol: ContractProtocol
  path: string
}

/** Where such an operation is reached and what its messages look like. */
export function ProtocolContract({ operation, protocol, path }: ProtocolContractProps) {
  const { t } = useTranslation()
  // An operation may be recognised by `x-protocol` alone. Then there are no settings, and only the
  // path, the heading and any description remain.
  const settings = operation[`x-${protocol}`]
  const {
    messages,
    requestSchema,
    inputSchema,
    variablesSchema,
    argumentsSchema,
    responseSchema,
    outputSchema,
    ...others
  } = isRecord(settings) ? settings : {}
  // Both names carry the same label, so `kind` wins and the row does not appear twice. `others` is
  // a new object made by the rest pattern, so the operation itself keeps its `callKind`.
  if ('kind' in others) delete others.callKind
  const isConnection = ([name]: [string, unknown]) => Object.hasOwn(connectionTextKeys, name)
  const connection = Object.entries(others).filter(isConnection)
  const advanced = Object.entries(others).filter((member) => !isConnection(member))

  // Traced through: true gives '✓', an empty string '—', 'unary' its translated name, another
  // string itself, and the number 3 the text '3'.
  const shown = (value: unknown): string => {
    if (value === true) return '✓'
    if (value === false || value === null || value === '') return '—'
    // The own-property check keeps a value such as 'constructor' from finding an inherited member
    // of the table.
    const call = Object.hasOwn(callTextKeys, textOf(value)) && callTextKeys[textOf(value)]
    return call ? t(call) : typeof value === 'string' ? value : JSON.stringify(value)
  }
  const canKeep = useContext(WordKeeperContext) !== undefined
  const { summary, operationId, description } = operation
  return (
    <article className="kr-protocol-contract">
      <p>
        {protocol.toUpperCase()} <code>{path}</code>
      </p>
      <h3>{summary || operationId || path}</h3>
      {typeof description === 'string' && <p>{plainMarkdown(description)}</p>}
      {canKeep && <p>{t('addToSpec.keepWords')}</p>}
      {connection.length > 0 && (
        <dl>
          {connection.map(([name, value]) => (
            <div key={name}>
              <dt>{t(connectionTextKeys[name]!)}</dt>
              <dd>
                {addresses.has(name) ? (
                  <OpenText text={shown(value)} label={t(connectionTextKeys[name]!)} />
                ) : (
                  shown(value)
                )}
              </dd>
            </div>
          ))}
        </dl>
      )}
      {advanced.length > 0 && (
        <Part title={t('apiOverview.advancedConfig')} value={Object.fromEntries(advanced)} isTyped />
      )}
      <Part
        title={t('protocolDocs.request')}
        value={requestSchema ?? inputSchema ?? variablesSchema ?? argumentsSchema}
      />
      <Part title={t('protocolDocs.response')} value={responseSchema ?? outputSchema} />
      {Array.isArray(messages) &&
        messages
          .filter(isRecord)
          .map((message, at) => <Message key={at} message={message} position={at + 1} />)}
    </article>
  )
}

/**
 * Positions start at 1 and are given after entries that are no records have been filtered out: in
 * `['hi', {…}]` the object is message 1. The position serves as heading when there is no name, and
 * only message 1 has its sent part open by default.
 */
function Message({ message, position }: { message: JsonObject; position: number }): ReactNode {
  const { t } = useTranslation()
  const heading = useId()
  return (
    <section aria-labelledby={heading}>
      <h4 id={heading}>
        {textOf(message.name) || position} <small>{textOf(message.type)}</small>
      </h4>
      <Part title={t('debug.stream.sentMessage')} value={message.body} open={position === 1} isTyped />
      <Part title={t('debug.stream.receivedMessage')} value={message.response} isTyped />
      <Part title={t('protocolDocs.request')} value={message.requestSchema} />
      <Part title={t('protocolDocs.response')} value={message.responseSchema} />
    </section>
  )
}

interface PartProps {
  title: string
  value: unknown
  open?: boolean
  /** It holds what somebody has sent or received: whoever is about to write it sees all of that. */
  isTyped?: boolean
}

function Part({ title, value, open, isTyped }: PartProps) {
  const canKeep = useContext(WordKeeperContext) !== undefined
  // Only these three count as absent; false, 0 or an empty object still get a part, printed as
  // JSON.
  if (value === undefined || value === null || value === '') return null
  // A string is shown exactly as written, so a JSON body that was sent as text keeps its own
  // spacing; other values are indented by two spaces.
  const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2)
  return (
    <details open={open || (isTyped && canKeep)}>
      <summary>{title}</summary>
      <pre>{isTyped ? <OpenText text={text} label={title} /> : text}</pre>
    </details>
  )
}
