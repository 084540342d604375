/*
 * Has a worker make a parameter's value, after resolving the schema's references on this side.
 */
import { timedWorker } from '../../../platform/timed-worker'
import { dereferenceSchema } from '../../../schema-designer/model/dereference-schema'
import { resolveParameterSchema } from '../../model/parameter-schema'
import type { ParameterGenerationInput } from './generate-parameter-value'

/**
 * The address is written out inside new Worker because bundlers recognise this form and build the
 * worker's file from it.
 */
const run = timedWorker<ParameterGenerationInput, unknown>(
  () =>
    new Worker(new URL('./value.worker.ts', import.meta.url), { type: 'module', name: 'value-generator' }),
  5000,
)

/** `generateParameterValue`, away from the page. */
export const makeParameterValue = (
  { parameter, document }: ParameterGenerationInput,
  signal?: AbortSignal,
): Promise<unknown> =>
  run(() => {
    // The schema travels alone: a document is far larger.
    const schema = resolveParameterSchema(parameter, document)
    // An absent schema stays undefined, so that the generator can still fall back to a text made
    // from the name.
    const whole = schema === undefined ? undefined : dereferenceSchema(schema, document ?? schema)
    // The name goes along because the generator uses it for more than that fallback. No document
    // is needed any more, as the references are already resolved.
    return { parameter: { name: parameter.name, schema: whole } }
  }, signal)
