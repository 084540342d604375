import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { applyResolution } from '../../codescan/model/apply-resolution'
import { toOperation } from '../../codescan/model/build-document'
import { withOpen } from '../../codescan/model/gaps'
import { namedSchemas } from '../../codescan/model/named-schemas'
import { inferredMark, ProposedSchemas } from '../../codescan/model/proposed-schema'
import type { GapResolution, GapReview, ScanOperation } from '../../codescan/model/records'
import { openPlaces } from '../../codescan/model/untyped-schema-locations'
import type { Operation } from '../../openapi/document'
import { publicPart } from '../../openapi/secrets/document'
import { publicSource } from '../../openapi/secrets/public-source'
import { type Asking, Conversation } from './conversation'
import { aboutOperation, lastLook } from './instructions'
import { type Proposal, readResolution } from './read-resolution'

const longestSchemas = 30_000
/** An answer that was corrected is looked at again, but not for ever. */
const mostLooks = 2

/** What a model's answer can say, by the gaps that this closes. */
const answerFor: Record<string, string> = {
  'auth-unknown': 'signIn',
  'body-unknown': 'bodySchema',
  'body-schema-unknown': 'bodySchema',
  'query-unknown': 'querySchema',
  'header-unknown': 'headerSchema',
  'response-unknown': 'responseSchemas',
  'response-schema-unknown': 'responseSchemas',
  'sse-events-unknown': 'sseEvents',
}

/** What is wanted where the contract has no place for it yet, or nothing open there. */
const wanted: Record<string, string> = {
  'auth-unknown': 'security: whether it is right',
  'body-unknown': 'requestBody: whether there is one, and what is in it',
  'body-schema-unknown': 'requestBody: whether it is right and complete',
  'query-unknown': 'query: which parameters are read',
  'header-unknown': 'header: which headers are read',
  'response-unknown': 'responses: what is answered if all goes well',
  'response-schema-unknown': 'responses: whether they are right and complete',
  'sse-events-unknown': 'events: what each of them holds',
}

/** The same by the first word of a place in the contract. */
const saying = {
  requestBody: 'bodySchema',
  query: 'querySchema',
  header: 'headerSchema',
  responses: 'responseSchemas',
}
type Place = keyof typeof saying

/**
 * Asks a model for what the code of one operation says beyond what was found by following it, and lets it read the
 * contract again as its answer has made it.
 *
 * @param program what holds for all operations of the program
 */
export async function proposeGap(
  { method, path, request }: GapReview,
  asking: Asking,
  program: () => Promise<JsonObject | undefined> = async () => undefined,
): Promise<Proposal> {
  const { handlerSource, gaps, schemas = {}, securitySchemes = {}, audit = false } = request
  if (gaps.length > 0 && !gaps.some((gap) => answerFor[gap]) && !audit) return nothingToAsk
  const model = new Conversation(aboutOperation, asking)
  const contract = isRecord(request.contract) ? (request.contract as ScanOperation) : undefined
  const shown = new Set<string>()
  /** An operation as it is now, with the schemas that the model has not seen yet. */
  const stateOf = (operation: ScanOperation | undefined, gaps: readonly string[]) => {
    const whole = operation ? toOperation(operation) : {}
    const contract = audit ? whole : withoutErrors(whole)
    const open = openPlaces(contract, schemas)
    const told = open.map((place) => saying[/^\w+/.exec(place)![0] as Place])
    const missing = gaps.filter((gap) => answerFor[gap] && !told.includes(answerFor[gap]))
    const unseen = namedSchemas(contract, schemas).filter((name) => !shown.has(name))
    const fitting = openFirst(Object.fromEntries(unseen.map((name) => [name, schemas[name]])))
    for (const name of Object.keys(fitting)) shown.add(name)
    return {
      asked: [...new Set([...gaps.flatMap((gap) => answerFor[gap] ?? []), ...told])],
      open: [...open, ...missing.map((gap) => wanted[gap])],
      contract: publicPart(withoutMarks(contract)),
      schemas: publicPart(fitting),
    }
  }
  try {
    const known = await program()
    asking.onStep?.('handler')
    const answer = await model.ask({
      operation: `${method.toUpperCase()} ${path}`,
      ...(audit && { audit }),
      ...stateOf(contract, gaps),
      securitySchemes: publicPart(securitySchemes),
      ...(known && { program: known }),
      handlerSource: publicSource(handlerSource),
    })
    let proposal = readResolution(answer)
    for (let looks = 0; looks < mostLooks && contract; looks++) {
      if (!proposal.success || proposal.resolution.outcome || !saysMore(proposal.resolution)) break
      asking.onStep?.('check')
      const applied = applyResolution(contract, proposal.resolution, schemas, securitySchemes) ?? contract
      const { asked: _, ...now } = stateOf(applied, applied.gaps)
      const added = applied.securitySchemes && { securitySchemes: applied.securitySchemes }
      const corrected = readResolution(await model.ask({ ...now, ...added, note: lastLook }))
      // Who finds nothing wrong may say so in any words.
      if (!corrected.success || corrected.resolution.outcome) break
      if (!saysMore(corrected.resolution)) {
        const { unproven } = corrected.resolution
        return { success: true, resolution: { ...proposal.resolution, unproven } }
      }
      proposal = corrected
    }
    if (!proposal.success) return proposal
    const { unproven = [] } = proposal.resolution
    // What was open before is no news.
    if (saysMore(proposal.resolution) || withOpen(gaps, unproven).length > gaps.length) return proposal
    return { success: true, resolution: { ...proposal.resolution, outcome: 'insufficient' } }
  } catch (error) {
    return model.failure(error)
  }
}

/** More than which parts nothing proves. */
const saysMore = ({ confidence: _, rationale: __, unproven: ___, ...said }: GapResolution) =>
  Object.keys(said).length > 0

const nothingToAsk: Proposal = {
  success: true,
  resolution: {
    outcome: 'insufficient',
    confidence: 'high',
    rationale: 'The model was not asked: it can close none of these gaps.',
  },
}

/** Nobody is asked what errors say: that they are there is enough. */
const withoutErrors = (operation: Operation): Operation => ({
  ...operation,
  ...(operation.responses && {
    responses: Object.fromEntries(
      Object.entries(operation.responses).map(([status, response]) =>
        /^[45]/.test(status) ? [status, { description: recordOf(response).description }] : [status, response],
      ),
    ),
  }),
})

/** Who has written which part is told to people. */
const withoutMarks = (contract: Operation): Operation =>
  JSON.parse(JSON.stringify(contract, (name, value) => (name === inferredMark ? undefined : value)))

/** As many schemas as a question has room for: those that leave something open, then those that others may refer to. */
function openFirst(schemas: JsonObject): JsonObject {
  const known = new ProposedSchemas(schemas)
  const entries = Object.entries(schemas)
  const isOpen = ([, schema]: [string, unknown]) => !known.saysAll(schema)
  let left = longestSchemas
  return Object.fromEntries(
    [...entries.filter(isOpen), ...entries.filter((entry) => !isOpen(entry))].filter((entry) => {
      const { length } = JSON.stringify(entry)
      if (length > left) return false
      left -= length
      return true
    }),
  )
}
