/*
 * Shows the schema of one media type in the designer, with a button to remove that type. It keeps
 * no state: each change goes to the parent as a new media object.
 */
import { useTranslation } from 'react-i18next'
import { RefusedTexts } from '../../documents/records/refused-texts'
import type { MediaType, OpenApiDocument } from '../../openapi/document'
import { SchemaDesigner } from '../../schema-designer/schema-designer'
import { Button } from '../../ui-kit/button'
import { Trash2 } from '../../ui-kit/icons'

interface MediaSchemaProps {
  mediaType: string
  media: MediaType
  document: OpenApiDocument
  onChange: (media: MediaType) => void
  onRemove: () => void
}

/** What the data of one media type looks like; of a stream, each of its items. */
export function MediaSchema({ mediaType, media, document, onChange, onRemove }: MediaSchemaProps) {
  const { t } = useTranslation()
  // An existing `itemSchema` wins over `schema`, and edits go back into the member they were read
  // from. A media type with neither gets a `schema`. Its other members are carried over unchanged.
  const member = media.itemSchema === undefined ? 'schema' : 'itemSchema'
  return (
    <>
      <p>{t('scanFlow.formatSchemaHelp')}</p>
      <header className="kr-scan-item-header">
        <h3>{t('scanFlow.schemaForMedia', { media: mediaType })}</h3>
        <Button size="xs" leadingIcon={<Trash2 />} onClick={onRemove}>
          {t('scanFlow.removeItem', { name: mediaType })}
        </Button>
      </header>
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
