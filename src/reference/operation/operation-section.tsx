/*
 * Draws one operation of the reference as a section: its text on one side and, where the layout
 * asks for it and the operation is called over HTTP, a column of programs on the other. The outer
 * component keeps the section element and its attributes, and passes the remaining props to the
 * content inside an error boundary. The content derives the protocol from the raw operation once
 * and lets it decide which labels, buttons and details appear and in what order. The chosen server
 * address is handed down to the endpoint, the export and the code, so they agree.
 */
import { memo, type ReactNode, type Ref } from 'react'
import { Button } from '../../ui-kit/button'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { classNames } from '../../ui-kit/class-names'
import { FileCode2, FlaskConical, Pencil } from '../../ui-kit/icons'
import { Markdown } from '../../ui-kit/markdown/markdown'
import { CodeColumn } from '../code/code-column'
import { useText } from '../localization'
import { incomingHint, type ReferenceOperation } from '../model/operations'
import { signInChoices } from '../model/sign-in'
import { displayEndpoint, isCalledOverHttp, viewerProtocolOf } from '../model/viewer-protocol'
import { MoreAbout } from '../more-about'
import { ProtocolDetails } from '../protocol/protocol-details'
import { ProtocolMark } from '../protocol/protocol-mark'
import { FirstRows, ParameterRow } from '../schema/schema-view'
import { useViewedDocument } from '../viewed-document'
import { CallbacksSection } from './callbacks-section'
import { Groups } from './groups'
import { MethodLabel } from './method-label'
import './operation.css'
import { OperationExport } from './operation-export'
import { RequestBodySection } from './request-body-section'
import { ResponsesSection } from './responses-section'
import { SectionHeader } from './section-header'
import { SignIn } from './sign-in'

/**
 * A button appears only if its callback is given, and the protocol and direction of the operation
 * narrow this further. Testing, changing and opening the source are withheld from incoming
 * operations, while onEditOperation depends on the protocol alone.
 */
export interface OperationActions {
  /** Offered for every protocol but HTTP. */
  onEditOperation?: (operation: ReferenceOperation) => void
  /**
   * Printed as it is, without a lookup through text(), so a caller passes it already translated.
   */
  editOperationLabel?: string
  /** Offered for HTTP only, as the others are edited in a form, and without an operation for the introduction. */
  onOpenSource?: (operation?: ReferenceOperation) => void
  /**
   * Offered whatever the protocol, HTTP included, unless the operation is incoming.
   */
  onTestOperation?: (operation: ReferenceOperation) => void
  /** Offered for HTTP only. */
  onChangeOperation?: (operation: ReferenceOperation) => void
  /**
   * Called while the content renders, so it has to be free of side effects. Its result closes the
   * endpoint line, after the badge for deprecated operations.
   */
  renderOperationStatus?: (operation: ReferenceOperation) => ReactNode
}

/**
 * memo compares these props shallowly: a parent that builds new callbacks or a new operation
 * object on each render makes the section render again.
 */
interface OperationSectionProps extends OperationActions {
  /**
   * Lands on the outer section element, outside the error boundary, so it does not depend on the
   * content having rendered.
   */
  ref?: Ref<HTMLElement>
  /** Its place in a virtual list. */
  'data-index'?: number
  operation: ReferenceOperation
  serverUrl: string
  /** Where the programs are that call it. */
  code: 'column' | 'drawer' | undefined
  /** Made as tall as the view, so that it can reach the top. */
  isLast: boolean
}

/**
 * Takes out the props that concern the element itself; whatever is left in content reaches
 * OperationContent unchanged, so a new action needs no change here. The boundary stands inside the
 * section, which keeps its label, id and list index even if the content throws.
 */
export const OperationSection = memo(function OperationSection({
  ref,
  'data-index': index,
  isLast,
  ...content
}: OperationSectionProps) {
  const { operation } = content
  return (
    <section
      ref={ref}
      data-index={index}
      className={classNames('kre-oas-operation', isLast ? 'kre-oas-operation-last' : undefined)}
      aria-label={operation.summary}
      data-op-section={operation.id}
      data-protocol={viewerProtocolOf(operation.raw)}
    >
      <ChunkErrorBoundary scope="reference-operation" shows={operation}>
        <OperationContent {...content} />
      </ChunkErrorBoundary>
    </section>
  )
})

/**
 * Hooks run unconditionally here, including useViewedDocument inside the JSX for SignIn. Moving
 * that call into a conditional branch would break the fixed order of hooks that React relies on.
 */
function OperationContent({
  operation,
  serverUrl,
  code,
  onEditOperation,
  editOperationLabel = 'Edit documentation',
  onOpenSource,
  onTestOperation,
  onChangeOperation,
  renderOperationStatus,
}: Omit<OperationSectionProps, 'ref' | 'data-index' | 'isLast'>) {
  const text = useText()
  // Decides the marks before the endpoint: 'http' shows the method alone, 'sse' shows the protocol
  // mark and the method, and 'grpc' shows the mark alone.
  const protocol = viewerProtocolOf(operation.raw)
  // Their row keys join place and name, so a query parameter "id" and a path parameter "id" become
  // "query:id" and "path:id" and do not collide.
  const { parameters } = operation
  // ProtocolDetails appears in two places with opposite conditions, so it is drawn once: after the
  // body for 'sse', before it otherwise. The value of code picks one form: 'drawer' adds the
  // export among the actions, 'column' adds the code beside the text, and undefined adds neither.
  return (
    <>
      <div className="kre-oas-operation-text">
        <header className="kre-oas-operation-header">
          <h2 dir="auto">{operation.summary}</h2>
          <div className="kre-oas-endpoint">
            {protocol !== 'http' && <ProtocolMark protocol={protocol} />}
            {(protocol === 'http' || protocol === 'sse') && <MethodLabel method={operation.method} />}
            <code>{displayEndpoint(operation, serverUrl)}</code>
            {operation.deprecated && (
              <span className="kre-oas-badge kre-oas-badge-deprecated">{text('Deprecated')}</span>
            )}
            {renderOperationStatus?.(operation)}
          </div>
          <div className="kre-oas-operation-actions">
            {onTestOperation && !operation.isIncoming && (
              <Button size="xs" leadingIcon={<FlaskConical />} onClick={() => onTestOperation(operation)}>
                {text('Open in Test')}
              </Button>
            )}
            {protocol === 'http' && onChangeOperation && !operation.isIncoming && (
              <Button size="xs" leadingIcon={<Pencil />} onClick={() => onChangeOperation(operation)}>
                {text('Edit operation')}
              </Button>
            )}
            {protocol === 'http' && onOpenSource && !operation.isIncoming && (
              <Button size="xs" leadingIcon={<FileCode2 />} onClick={() => onOpenSource(operation)}>
                {text('Edit source')}
              </Button>
            )}
            {protocol !== 'http' && onEditOperation && (
              <Button size="xs" leadingIcon={<Pencil />} onClick={() => onEditOperation(operation)}>
                {editOperationLabel}
              </Button>
            )}
            {code === 'drawer' && <OperationExport operation={operation} serverUrl={serverUrl} />}
          </div>
          {operation.isIncoming && <p className="kre-oas-muted">{text(incomingHint)}</p>}
          {operation.description && <Markdown className="kre-oas-markdown" text={operation.description} />}
          <MoreAbout docs={operation.raw.externalDocs} />
          <SignIn choices={signInChoices(operation, useViewedDocument())} />
          <Groups names={operation.tags} />
        </header>
        {parameters.length > 0 && (
          <section>
            <SectionHeader
              title={text('Parameters')}
              description={text('Parameters accepted by this endpoint.')}
              count={parameters.length}
            />
            <ul className="kre-oas-fields">
              <FirstRows items={parameters}>
                {(parameter) => (
                  <ParameterRow key={`${parameter.in}:${parameter.name}`} parameter={parameter} />
                )}
              </FirstRows>
            </ul>
          </section>
        )}
        {/* Events are an answer; what the others describe here goes before any body. */}
        {protocol !== 'sse' && <ProtocolDetails operation={operation} />}
        {operation.requestBody && <RequestBodySection body={operation.requestBody} />}
        {protocol === 'sse' && <ProtocolDetails operation={operation} />}
        <ResponsesSection operation={operation} />
        {operation.callbacks?.length ? <CallbacksSection callbacks={operation.callbacks} /> : null}
      </div>
      {code === 'column' && isCalledOverHttp(operation.raw) && (
        <CodeColumn operation={operation} serverUrl={serverUrl} />
      )}
    </>
  )
}
