/*
 * Chooses how a single operation is previewed. One that carries a protocol contract is drawn by
 * `ProtocolContract`; for any other the whole document goes to the embedded viewer, without tree
 * and code examples and in the theme of the interface. A boundary around the viewer supplies the
 * placeholder while it loads.
 */
import { useTranslation } from 'react-i18next'
import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { findOperation } from '../../openapi/reading/operations'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { DocumentPlaceholder } from '../../ui-kit/placeholders'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { defaultViewerOptions } from '../translated/default-viewer-options'
import { LocalizedSpecleaf } from '../translated/localized-specleaf'
import { contractProtocolOf, ProtocolContract } from './protocol-contract'
import './operation-documentation.css'

interface OperationDocumentationProps extends EndpointLocation {
  document: OpenApiDocument
}

/** A document of one operation, as its readers will see it. */
export function OperationDocumentation({ document, path, method }: OperationDocumentationProps) {
  const { t } = useTranslation()
  const theme = useThemeStore((state) => state.currentTheme)
  // When the document lacks this operation, the empty object matches no protocol, so the viewer
  // branch is taken.
  const operation = findOperation(document, { path, method })?.operation ?? {}
  const protocol = contractProtocolOf(operation)
  // The hooks stay above this return, so that their order is the same for both branches.
  if (protocol) return <ProtocolContract operation={operation} protocol={protocol} path={path} />
  return (
    <ChunkErrorBoundary
      scope="spec-definition-preview"
      loading={<DocumentPlaceholder label={t('scanFlow.loadingPreview')} />}
    >
      <LocalizedSpecleaf
        className="kr-operation-documentation"
        input={document}
        showTree={false}
        showCodeExamples={false}
        controlledTheme={theme}
        header={defaultViewerOptions}
      />
    </ChunkErrorBoundary>
  )
}
