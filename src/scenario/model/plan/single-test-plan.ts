/*
 * Turns one reference such as "GET /pets/{id}" into a scenario plan with a single step, or into an
 * error text when the reference cannot be used. The operation is looked up first; its parameters
 * and then its JSON body are filled with {{variable}} placeholders, and a status assertion is
 * added where a status can be expected. Parameters and body draw their names from one shared set,
 * so the order in which they are opened decides which of two equal names gets the plain variable.
 */
import { isRecord, type JsonObject, listOf, textOf } from '../../../base/record'
import { uniqueName } from '../../../base/unique-name'
import { type OpenApiDocument, type Operation, ownMember, setMember } from '../../../openapi/document'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { findOperation, operationParameters } from '../../../openapi/operations-of'
import { dereference } from '../../../openapi/references/resolve-reference'
import { requestSchemaFor } from '../../../request/model/schemas/operation-schemas'
import type { Translate } from '../../../request/model/translate'
import type { ScenarioDefinition, ScenarioValues } from './scenario-plan'

/** A variable for a parameter or a property, and no other's. */
export function variableNameFor(name: string, used: Set<string>): string {
  // The empty last argument goes to uniqueName as it is; the name is recorded right after, so a
  // second call with the same name and set gives another variable.
  const variable = uniqueName(camelCase(name), (candidate) => used.has(candidate), '')
  used.add(variable)
  return variable
}

/**
 * A name that is already an identifier only loses its leading capital: "API_KEY" gives "aPI_KEY".
 * Anything else is cut at each run of characters that are no ASCII letters or digits, and joined
 * again: "X-Request-ID" gives "xRequestId".
 */
function camelCase(name: string): string {
  if (/^[a-z_]\w*$/i.test(name)) return name[0]!.toLowerCase() + name.slice(1)
  const [first, ...others] = name.split(/[^a-z\d]+/i).filter(Boolean)
  // Nothing is left of a name such as "[]", yet a placeholder needs some name.
  if (!first) return 'value'
  const capitalized = others.map((piece) => piece[0]!.toUpperCase() + piece.slice(1).toLowerCase())
  return first.toLowerCase() + capitalized.join('')
}

/** A plan that calls one operation, with a variable for each value that it must be given. */
export function buildSingleTestPlan(
  reference: string,
  document: OpenApiDocument | undefined,
  t: Translate,
): { plan: ScenarioDefinition; error?: undefined } | { error: string; plan?: undefined } {
  // Without a blank the index is -1, with a leading one it is 0; either way there is no method to
  // read.
  const blank = reference.indexOf(' ')
  if (blank < 1) return { error: t('aiChat.scenarioFlow.chooseEndpoint') }
  const place = { method: reference.slice(0, blank).toLowerCase(), path: reference.slice(blank + 1).trim() }
  const found = findOperation(document, place)
  if (!document || !found) {
    return { error: t('aiChat.scenarioFlow.endpointNotInSpec', { ref: reference.toUpperCase() }) }
  }
  const { operation } = found
  const ref = formatOperationRef(place.method, place.path)
  const status = expectedStatus(operation, place.method)

  const used = new Set<string>()
  // Each call uses up a name, so call it once per value: a path "id" and a body "id" must not end
  // in one variable.
  const open = (name: string) => `{{${variableNameFor(name, used)}}}`
  const values: ScenarioValues = {}
  for (const { in: location, name, required } of operationParameters(document, found)) {
    // A path can't be completed without its parameters, so these are sent even if not marked as
    // required. Optional query and header parameters are left out, and so are cookies.
    const isSent = location === 'path' || (required && (location === 'query' || location === 'header'))
    if (!name || !isSent) continue
    values[location] ??= {}
    setMember(values[location], name, open(name))
  }
  // This runs after the parameters, which therefore get first pick of the names.
  const body = Object.fromEntries(requiredProperties(operation, document).map((name) => [name, open(name)]))
  if (Object.keys(body).length > 0) values.body = body

  const summary = typeof operation.summary === 'string' ? operation.summary : undefined
  return {
    plan: {
      name: `Single test · ${ref}`,
      ...(summary && { description: summary }),
      stopOnFailure: true,
      steps: [
        {
          ref,
          name: summary ?? ref,
          request: {
            values,
            ...(status && {
              assertions: [{ name: `Responds with ${status}`, assert: 'status', value: status }],
            }),
          },
        },
      ],
    },
  }
}

/** Of the first JSON body that the operation describes. */
function requiredProperties(operation: Operation, document: OpenApiDocument): string[] {
  // The merge-patch schema is consulted only if there is none for plain JSON.
  const written =
    requestSchemaFor(operation, 'application/json', document) ??
    requestSchemaFor(operation, 'application/merge-patch+json', document)
  const schema = dereference(written, document) as JsonObject | undefined
  const properties = isRecord(schema) ? schema.properties : undefined
  return listOf(ownMember(schema, 'required'))
    .map(textOf)
    .filter((name) => ownMember(properties, name) !== undefined)
}

const usualStatus: Record<string, number> = { post: 201, delete: 204 }

/** The first success that the operation documents, else the usual one; nothing where it succeeds in another way. */
function expectedStatus({ responses }: Operation, method: string): number | undefined {
  const documented = Object.keys(isRecord(responses) ? responses : {})
  // Only exact codes count here, so "2XX" is passed over. With 201 and 200 documented, sorting
  // makes it 200.
  const [success] = documented.filter((status) => /^2\d\d$/.test(status)).sort()
  if (success) return Number(success)
  // With only 302 and 404 documented, no status is asserted. With only 404, or with "2XX", the
  // usual one is still expected, which is 200 for a get.
  const isOther =
    documented.some((status) => /^[13]\d\d$/.test(status)) && !/2xx|default/i.test(documented.join())
  return isOther ? undefined : (usualStatus[method] ?? 200)
}
