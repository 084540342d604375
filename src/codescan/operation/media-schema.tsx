import { useTranslation } from 'react-i18next'
import { RefusedTexts } from '../../documents/records/refused-texts'
import type { MediaType, OpenApiDocument } from '../../openapi/document'
import { SchemaDesigner } from '../../schema-designer/schema-designer'

interface MediaSchemaProps {
  mediaType: string
  media: MediaType
  document: OpenApiDocument
  onChange: (media: MediaType) => void
}

/** What the data of one media type looks like; of a stream, each of its items. */
export function MediaSchema({ mediaType, media, document, onChange }: MediaSchemaProps) {
  const { t } = useTranslation()
  const member = media.itemSchema === undefined ? 'schema' : 'itemSchema'
  return (
    <>
      <p>{t('scanFlow.formatSchemaHelp')}</p>
      <h3>{t('scanFlow.schemaForMedia', { media: mediaType })}</h3>
      <RefusedTexts of={mediaType}>
        <SchemaDesigner
          key={mediaType}
          schema={media[member] ?? {}}
          document={document}
          onChange={(schema) => onChange({ ...media, [member]: schema })}
        />
      </RefusedTexts>
    </>
  )
}
