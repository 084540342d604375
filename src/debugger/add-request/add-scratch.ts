import type { OpenApiDocument, Operation } from '../../openapi/document'
import { addWhatIsSent } from '../../openapi/edit/add-what-is-sent'
import { withSignIn } from '../../openapi/edit/sign-in'
import { findOperation, withChangedOperation } from '../../openapi/reading/operations'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { readSentFields } from '../../request/model/credentials-of-request'
import { operationForOthers, type Writer } from '../../request/model/operation-for-others'
import { requestToOperation } from '../../request/model/request-to-operation'
import type { ScratchRequest } from '../../request/model/scratch-request'
import { addChosenOperation, inChosenFolder } from './add-chosen-operation'
import type { OperationChoice } from './add-to-spec-modal'

interface Sender extends Writer {
  /** As whom it was sent. */
  auth?: AuthConfig | undefined
  /** What came back, described. */
  answers?: NonNullable<Operation['responses']>
}

/**
 * A quick request on its way into a document, which says what anybody has to know who wants to send it. An operation that
 * stands there already only learns from it.
 *
 * @returns the document, and the operation with the request as its owner goes on with it
 */
export function addScratch(
  document: OpenApiDocument,
  scratch: ScratchRequest,
  choice: OperationChoice,
  { auth, answers = {}, ...writer }: Sender = {},
): { document: OpenApiDocument; operation: Operation } {
  const found = findOperation(document, choice)
  const { summary: before, responses: supposed, ...untitled } = requestToOperation(scratch, choice)
  const summary = choice.title || (found ? undefined : before)
  // A refusal says nothing of how it would else be answered.
  const isAnswered = Object.keys(answers).some((status) => Number(status) < 400)
  const responses = found || isAnswered ? answers : { ...supposed, ...answers }
  const operation = { ...(summary && { summary }), ...untitled, responses }
  const sent = operationForOthers(operation, writer)
  const { proofs } = readSentFields(scratch.request, auth)
  const signedIn = withSignIn(document, found?.operation ?? sent, proofs)
  if (!found) {
    return { operation, document: addChosenOperation(signedIn.document, choice, signedIn.operation) }
  }
  const asking = withChangedOperation(signedIn.document, found, signedIn.operation)
  return {
    operation,
    document: inChosenFolder(addWhatIsSent(asking, choice, { summary, sent }), choice),
  }
}
