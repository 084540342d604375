// The viewer alone, for builders: run `npx vite` and open /reference-preview.html?document=large, for one, or
// ?document=/@fs/ and the path of a file below this folder.
import large from '@octokit/openapi/generated/api.github.com.json?url'
import { createRoot } from 'react-dom/client'
import type { OpenApiDocument } from '../../openapi/document'
import { Specleaf, type SpecleafHandle, type SpecleafProps } from '..'
import shop from './shop.yaml?raw'
import '../../locales/i18n'
import '../../ui-kit/theme/base.css'

/** As many operations as `count`, each with parameters and a schema that refers to itself. */
const listOf = (count: number): OpenApiDocument => ({
  openapi: '3.2.0',
  info: { title: `${count} operations`, version: '1' },
  paths: Object.fromEntries(
    Array.from({ length: count }, (_, index) => [
      `/things/${index + 1}`,
      {
        get: {
          summary: `Thing ${index + 1}`,
          tags: [`Group ${Math.floor(index / 20) + 1}`],
          responses: {
            200: {
              description: 'OK',
              content: { 'application/json': { schema: { $ref: '#/components/schemas/Thing' } } },
            },
          },
        },
      },
    ]),
  ),
  components: {
    schemas: {
      Thing: {
        type: 'object',
        properties: { name: { type: 'string' }, parts: { $ref: '#/components/schemas/Thing' } },
      },
    },
  },
})

const query = new URLSearchParams(location.search)
const name = query.get('document') ?? 'shop'

async function inputOf(name: string): Promise<unknown> {
  if (name === 'shop') return shop
  if (name === 'large') {
    const document: OpenApiDocument = await (await fetch(large)).json()
    const paths = Object.entries(document.paths!).slice(
      0,
      Number(query.get('paths') ?? Number.POSITIVE_INFINITY),
    )
    return { ...document, paths: Object.fromEntries(paths) }
  }
  if (name === 'none') return undefined
  if (name.startsWith('/')) return (await fetch(name)).text()
  return listOf(Number(name))
}

declare global {
  interface Window {
    viewer: SpecleafHandle | null
    /** When the parsed document was handed over. */
    began: number
  }
}

const input = await inputOf(name)
window.began = performance.now()
createRoot(document.getElementById('root')!).render(
  <Specleaf
    ref={(viewer) => {
      window.viewer = viewer
    }}
    input={input}
    controlledTheme={(query.get('theme') as SpecleafProps['theme']) ?? undefined}
    onEditOperation={query.has('edit') ? () => {} : undefined}
  />,
)
