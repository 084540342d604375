import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { SpecDiffView } from '../../editor'
import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { DiffPlaceholder } from '../../ui-kit/placeholders'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { definitionDocument, definitionYaml } from './definition-document'
import { OperationDocumentation } from './operation-documentation'
import './spec-definition-preview.css'

interface SpecDefinitionPreviewProps {
  /** A path item, or a document's part with `paths`. */
  json: string
  path: string
  method: string
  /** Stands beside the choice of the view. */
  status?: string
  /** The definition as it stands in the document: offers a comparison. */
  originalJson?: string
  /** Where it stands there, if elsewhere. */
  originalPlace?: EndpointLocation
}

/** What is about to be written into a document: as documentation, as text, and beside what is there. */
export function SpecDefinitionPreview(props: SpecDefinitionPreviewProps) {
  const { json, path, method, status, originalJson, originalPlace = { path, method } } = props
  const { t } = useTranslation()
  const [mode, setMode] = useState('visual')
  const document = useMemo(() => definitionDocument(json, { path, method }), [json, path, method])

  function content(shown: OpenApiDocument): ReactNode {
    switch (mode) {
      case 'visual':
        return <OperationDocumentation document={shown} path={path} method={method} />
      case 'compare':
        return (
          <ChunkErrorBoundary scope="spec-diff-preview" loading={<DiffPlaceholder />}>
            <SpecDiffView
              original={originalYaml(originalJson!, originalPlace)}
              modified={definitionYaml(shown)}
            />
          </ChunkErrorBoundary>
        )
      default:
        return <YamlText text={definitionYaml(shown)} />
    }
  }

  return (
    <section className="kr-definition-preview" aria-label={t('debug.specPreview')}>
      <header>
        <SegmentedControl
          ariaLabel={t('scanFlow.previewMode')}
          value={mode}
          onValueChange={setMode}
          options={[
            { value: 'visual', label: t('preview.visual') },
            { value: 'text', label: t('scanFlow.sourceMode') },
            ...(originalJson === undefined ? [] : [{ value: 'compare', label: t('scanFlow.diffMode') }]),
          ]}
        />
        <span role="status">{status}</span>
      </header>
      {document ? <div>{content(document)}</div> : <p role="status">{json}</p>}
    </section>
  )
}

function originalYaml(json: string, place: EndpointLocation): string {
  const document = definitionDocument(json, place)
  return document ? definitionYaml(document) : json
}

/** Every second piece is the key that begins a line. */
const lineKeys = /^([ -]*[^\s:-][^:\n]*:)(?=\s)/m

function YamlText({ text }: { text: string }) {
  return (
    <pre>
      <code>{text.split(lineKeys).map((piece, at) => (at % 2 ? <b key={at}>{piece}</b> : piece))}</code>
    </pre>
  )
}
