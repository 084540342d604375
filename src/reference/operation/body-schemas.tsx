import { Fragment } from 'react'
import type { MediaType } from '../../openapi/document'
import { schemasByMediaType } from '../model/media-type'
import { SchemaView } from '../schema/schema-view'
import { useViewedDocument } from '../viewed-document'

interface BodySchemasProps {
  content: Record<string, MediaType>
  /** Said where there is no schema. */
  children: string
}

/** What a body holds, by media type where that makes a difference. */
export function BodySchemas({ content, children }: BodySchemasProps) {
  const groups = schemasByMediaType(content, useViewedDocument())
  if (groups.length === 0) return <p className="kre-oas-muted">{children}</p>
  return groups.map(({ types, schema }) => (
    <Fragment key={types[0]}>
      {groups.length > 1 && <MediaTypes types={types} />}
      <SchemaView schema={schema} />
    </Fragment>
  ))
}

export const MediaTypes = ({ types }: { types: string[] }) => (
  <div className="kre-oas-media-types">
    {types.map((type) => (
      <code key={type}>{type}</code>
    ))}
  </div>
)
