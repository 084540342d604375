import type { ScanMedia, ScanOperation } from '../../codescan/model/records'
import type { FoundRoute } from '../frameworks/routes'

// Several handlers may answer one address: which of them does depends on what is sent, or on what is wanted.

/** Adds what the first list lacks; whether there was anything. */
function join(own: ScanMedia[] | undefined, other: readonly ScanMedia[] | undefined): boolean {
  const more = other?.filter(({ mediaType }) => own?.every((one) => one.mediaType !== mediaType)) ?? []
  own?.push(...more)
  return more.length > 0 && own !== undefined
}

/** `@PostMapping(consumes = "application/json")` beside `@PostMapping(consumes = "multipart/form-data")` */
export function joinByMedia(first: ScanOperation, second: ScanOperation): void {
  const joined = [
    join(first.requestBody?.content, second.requestBody?.content),
    ...second.responses.map(({ statusCode, content }) =>
      join(first.responses.find((one) => one.statusCode === statusCode)?.content, content),
    ),
  ]
  if (!joined.includes(true)) return
  const isIn = ({ parameters }: ScanOperation, one: ScanOperation['parameters'][number]) =>
    parameters.some(({ name, in: place }) => name === one.name && place === one.in)
  // What only one of them needs may be left out.
  const alone = [
    ...first.parameters.filter((one) => !isIn(second, one)),
    ...second.parameters.filter((one) => !isIn(first, one)),
  ].filter((one) => one.in !== 'path')
  first.parameters = [
    ...first.parameters.filter((one) => !alone.includes(one)),
    ...alone.map(({ required: _, ...one }) => one),
  ]
  first.gaps = [...new Set([...first.gaps, ...second.gaps])]
  if (second.gaps.length > 0) first.confidence = second.confidence
}

/** `Route::apiResource('cars', …); Route::patch('cars/{car}', …)`: where frameworks keep one route for each path, the last one. */
export function withoutReplaced(routes: readonly FoundRoute[]): readonly FoundRoute[] {
  const placeOf = ({ route, path }: FoundRoute) =>
    `${route.method} ${path.replace(/\/{2,}/g, '/')} ${route.module.path}`
  const last = new Map(routes.map((one) => [placeOf(one), one]))
  return routes.filter((one) => !one.style.isReplacing || last.get(placeOf(one)) === one)
}
