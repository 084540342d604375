import { upgradeToOpenApi32 } from '../src/openapi/upgrade/upgrade-to-32'
import { schemaIssues } from '../src/openapi/validate/schema-check'
import { validateOpenApiDocument } from '../src/openapi/validate/validate-document'
import { type Figure, median, peakMemory } from './frame'
import { largeDocument } from './large-document'

/** What opening and importing a large document waits for after it was parsed. */
export async function run(): Promise<Figure[]> {
  const text = largeDocument()
  const document = JSON.parse(text)
  const started = performance.now()
  schemaIssues({}, '3.0')
  const compiling = performance.now() - started

  const baseline = await median(() => JSON.parse(text))
  const figure = async (name: string, work: () => unknown): Promise<Figure> => {
    const ms = await median(work)
    return { name, ms, ratio: ms / baseline, note: await peakMemory(work) }
  }
  return [
    {
      name: 'JSON.parse of the 13 MB document',
      ms: baseline,
      note: await peakMemory(() => JSON.parse(text)),
    },
    await figure('validate it, parsed', () => validateOpenApiDocument(document)),
    await figure('validate, upgrade to 3.2 and validate again', () => upgradeToOpenApi32(document)),
    { name: 'compile the schema of 3.0, once per run', ms: compiling },
  ]
}
