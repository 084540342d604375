import { recordOf } from '../../../base/record'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { settingsIn } from './symfony-parameters'

// What a program says once of all its resources: `api_platform: { formats: …, defaults: … }`.

export interface ApiSettings {
  /** Answers are plain JSON, or have their context and their type beside their fields. */
  isPlain: boolean
  /** What stands before the names of the latter: `hydra:member`. */
  prefix: string
  skipsNull: boolean
  isPaged: boolean
  /** The parameter by which clients choose how many come at once. */
  sizedBy: string | undefined
}

const isConfig = /(?:^|\/)config\/(?:packages\/)?api_platform\.(?:ya?ml|php)$/

export const apiSettings = once(({ program }: Tracing): ApiSettings => {
  const texts = [...program.settings]
  const version = texts.flatMap(([path, text]) =>
    path.endsWith('composer.json')
      ? Array.from(text.matchAll(/"api-platform\/(?:core|symfony)"\s*:\s*"\D*(\d+)/g), ([, one]) =>
          Number(one),
        )
      : [],
  )[0]
  const isOld = version !== undefined && version < 3
  const said = recordOf(
    texts.flatMap(([path, text]) => (isConfig.test(path) ? settingsIn(text).api_platform : []))[0],
  )
  const code = program.paths
    .flatMap((path) => (isConfig.test(path) ? program.excerpt(path, 1, 500) : []))
    .join('')
  const defaults = recordOf(said.defaults)
  const formats = [
    ...Object.keys(recordOf(said.formats)),
    ...Array.from(code.matchAll(/->formats\(\s*['"](\w+)/g), ([, one]) => one!),
  ]
  const { hydra_prefix: hasPrefix = version !== undefined && version < 4 } = recordOf(said.serializer)
  const { skip_null_values: skipsNull = !isOld } = recordOf(defaults.normalization_context)
  return {
    isPlain: formats.length > 0 ? formats.includes('json') : isOld,
    prefix: hasPrefix === true ? 'hydra:' : '',
    skipsNull: skipsNull !== false && !/['"]skip_null_values['"]\s*=>\s*false/.test(code),
    isPaged: defaults.pagination_enabled !== false,
    sizedBy: defaults.pagination_client_items_per_page === true ? 'itemsPerPage' : undefined,
  }
})
