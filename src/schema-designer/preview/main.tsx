// The builders' page of the schema designer. Run `npm run dev`, or `npx vite` and open /schema-designer-preview.html.
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import '../../locales/i18n'
import type { Schema } from '../../openapi/document'
import { ScenePage } from '../../ui-kit/gallery/scene-page'
import { KitProvider } from '../../ui-kit/kit-provider'
import { InlineSchemaEditor } from '../form/inline-schema-editor'
import { SchemaTreeField } from '../schema-tree-field'
import './preview.css'
import { order, shop } from './samples'

/**
 * It has to be var: a global let or const would not become a property of globalThis for
 * TypeScript.
 */
declare global {
  /** The schema as its owner knows it, for a test or a measurement. */
  var ownedSchema: Schema
}

/**
 * The remainder decides the type: positions 0, 3 and 6 give integer, so field1, field4 and field7
 * are integers and the two after each are strings, which makes 2000 integers and 4000 strings.
 */
const large = {
  type: 'object',
  properties: Object.fromEntries(
    Array.from({ length: 6000 }, (_, at) => [`field${at + 1}`, { type: at % 3 ? 'string' : 'integer' }]),
  ),
}

/**
 * The keys are also the names in the scene list and in the address's hash. An ending of form is
 * what makes Scene show the form instead of the table.
 */
const scenes: Record<string, () => Schema> = {
  order: () => order,
  new: () => ({ type: 'object', properties: {} }),
  large: () => large,
  form: () => order,
  'large form': () => large,
  flag: () => true,
}

function Scene({ name }: { name: string }) {
  // Runs as the scene is mounted. Preview gives each scene its own key, so switching mounts a new
  // one that starts from its sample again.
  const [schema, setSchema] = useState(() => {
    globalThis.ownedSchema = scenes[name]!()
    return globalThis.ownedSchema
  })
  const change = (next: Schema) => {
    globalThis.ownedSchema = next
    setSchema(next)
  }
  return name.endsWith('form') ? (
    <InlineSchemaEditor schema={schema} onChange={change} fullSchema={shop} schemaName={name} />
  ) : (
    <SchemaTreeField value={schema} onChange={change} document={shop} showRequired showDescription />
  )
}

function Preview() {
  // A hash of #large%20form opens the large form, and an empty one falls back to order.
  const [scene, setScene] = useState(() => decodeURI(location.hash.slice(1)) || 'order')
  return (
    <ScenePage scenes={Object.keys(scenes)} scene={scene} onSceneChange={setScene}>
      <div className="preview-designer">
        <Scene key={scene} name={scene} />
      </div>
    </ScenePage>
  )
}

createRoot(document.getElementById('root')!).render(
  <KitProvider>
    <Preview />
  </KitProvider>,
)
