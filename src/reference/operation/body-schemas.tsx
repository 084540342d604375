/*
 * Shows the schemas of a body, grouped so that media types with the same schema share one view.
 * The types are named only when there are several groups. Below each schema, an unfolding list
 * tells how form fields are written, if the document says so.
 */
import { Fragment } from 'react'
import type { MediaType } from '../../openapi/document'
import { useText } from '../localization'
import { schemasByMediaType } from '../model/media-type'
import { type FieldSpelling, fieldSpellings } from '../model/spelling'
import { SchemaView } from '../schema/schema-view'
import { useViewedDocument } from '../viewed-document'
import { Unfolding } from './unfolding'

interface BodySchemasProps {
  content: Record<string, MediaType>
  /** Said where there is no schema. */
  children: string
}

/** What a body holds, by media type where that makes a difference. */
export function BodySchemas({ content, children }: BodySchemasProps) {
  const groups = schemasByMediaType(content, useViewedDocument())
  if (groups.length === 0) return <p className="kre-oas-muted">{children}</p>
  // The first type of a group serves as its key and supplies the `encoding` that is listed.
  return groups.map(({ types, schema }) => (
    <Fragment key={types[0]}>
      {groups.length > 1 && <MediaTypes types={types} />}
      <SchemaView schema={schema} />
      <Spellings fields={fieldSpellings(content[types[0]!])} />
    </Fragment>
  ))
}

/**
 * A field with content type "image/png", style "form" and `explode: false` reads "image/png,
 * style: form, explode: false".
 */
function Spellings({ fields }: { fields: FieldSpelling[] }) {
  const text = useText()
  if (fields.length === 0) return null
  return (
    <Unfolding title={text('How fields are written')}>
      <dl>
        {fields.map(({ name, mediaType, ways }) => (
          <div key={name}>
            <dt>
              <code>{name}</code>
            </dt>
            <dd>{[mediaType, ...ways].filter(Boolean).join(', ')}</dd>
          </div>
        ))}
      </dl>
    </Unfolding>
  )
}

export const MediaTypes = ({ types }: { types: string[] }) => (
  <div className="kre-oas-media-types">
    {types.map((type) => (
      <code key={type}>{type}</code>
    ))}
  </div>
)
