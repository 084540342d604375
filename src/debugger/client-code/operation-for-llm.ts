/*
 * Describes a single request in Markdown by building a small OpenAPI document around it. The
 * operation comes from the session as edited, everything else from the parsed document, and the
 * usual parser and Markdown builder do the rest.
 */
import type { OpenApiDocument } from '../../openapi/document'
import { digitsOf } from '../../openapi/exact-json'
import { withOperation } from '../../openapi/path-item'
import { splitUrl } from '../../openapi/server-url'
import { stripDebugRequest } from '../../openapi/strip-debug-request'
import { buildOperationMarkdown } from '../../reference/model/markdown/operation-markdown'
import { parseOperations } from '../../reference/model/operations'
import type { DebugSession } from '../session/debug-session'
import type { SessionTarget } from '../session/session-target'

/** The open request as Markdown, as it is edited now. Undefined when it can't be described. */
export function operationForLlm(
  { store, parsed, buildOperation }: Pick<DebugSession, 'store' | 'parsed' | 'buildOperation'>,
  target: SessionTarget,
): string | undefined {
  const { url, requestMethod, summary } = store.getState()
  // A target without a path takes it from the address, and `/` where that is empty too.
  const { path, method } =
    'path' in target ? target : { path: splitUrl(url)?.path || url || '/', method: requestMethod }
  // The edited operation is the only path, so the first one parsed below is the open request.
  const document: OpenApiDocument = {
    ...parsed.doc,
    openapi: '3.2.0',
    info: parsed.doc.info ?? { title: summary || 'API', version: '1' },
    paths: { [path]: withOperation({}, method.toLowerCase(), stripDebugRequest(buildOperation())) },
  }
  const [operation] = parseOperations(document)
  return operation && digitsOf(parsed.doc)(buildOperationMarkdown(document, operation))
}
