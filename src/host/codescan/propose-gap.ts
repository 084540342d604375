import { findModelJson } from '../../ai/model/model-json'
import { clipped } from '../../base/clipped'
import { isRecord, isText, type JsonObject, listOf, recordOf } from '../../base/record'
import { applyResolution } from '../../codescan/model/apply-resolution'
import { withOpen } from '../../codescan/model/gaps'
import type { GapResolution, GapReview, ScanOperation } from '../../codescan/model/records'
import { atAddress } from '../../codescan/model/right-addresses'
import { formatOperationRef } from '../../openapi/operation-ref'
import { publicPart } from '../../openapi/secrets/document'
import { publicSource } from '../../openapi/secrets/public-source'
import { ContractView, canBeAsked } from './contract-view'
import { type Asking, Conversation } from './conversation'
import { aboutOperation, lastLook, noMoreLooks } from './instructions'
import { type Proposal, readResolution } from './read-resolution'

/** An answer that was corrected is looked at again, but not for ever. */
const mostLooks = 3
const longestCorrection = 600

/**
 * Asks a model for what the code of one operation says beyond what was found by following it, and lets it read the
 * contract again as its answer has made it.
 *
 * @param program what holds for all operations of the program
 * @param correct hears what of that is wrong
 */
export async function proposeGap(
  { method, path, request }: GapReview,
  asking: Asking,
  program: () => Promise<JsonObject | undefined> = async () => undefined,
  correct: (said: string) => void = () => {},
): Promise<Proposal> {
  const { handlerSource, gaps, schemas = {}, securitySchemes = {}, servers, audit = false } = request
  if (gaps.length > 0 && !canBeAsked(gaps) && !audit) return nothingToAsk
  const model = new Conversation(aboutOperation, asking)
  const contract = (isRecord(request.contract) ? request.contract : {}) as ScanOperation
  const view = new ContractView(schemas)
  const ask = async (question: object) => {
    const answer = await model.ask(question)
    const { correction } = recordOf(findModelJson(answer, (one) => isRecord(one) && 'correction' in one))
    if (isText(correction)) correct(clipped(correction, longestCorrection))
    return readResolution(answer)
  }
  try {
    const known = await program()
    asking.onStep?.('handler')
    let proposal = await ask({
      operation: formatOperationRef(method, path),
      ...(audit && { audit }),
      ...view.of(contract, gaps),
      securitySchemes: publicPart(securitySchemes),
      ...(servers !== undefined && { servers: publicPart(servers) }),
      ...(known && { program: known }),
      handlerSource: publicSource(handlerSource),
    })
    for (let looks = 0; looks < mostLooks && proposal.success; looks++) {
      const { outcome, ...said } = proposal.resolution
      const applied = (!outcome && applyResolution(contract, said, schemas, securitySchemes)) || contract
      const isUnread = outcome === 'no-change' && view.hasMore(applied)
      if (said.served === false || (!changes(proposal.resolution) && !isUnread)) break
      asking.onStep?.('check')
      const { asked: _, ...now } = view.of(atAddress(applied), applied.gaps ?? [])
      const next = await ask({
        operation: formatOperationRef(method, applied.address ?? path),
        ...now,
        securitySchemes: publicPart(schemesOf(applied, securitySchemes)),
        note: looks + 1 < mostLooks ? lastLook : `${lastLook} ${noMoreLooks}`,
      })
      // Who finds nothing wrong may say so in any words.
      if (!next.success) break
      if (next.resolution.outcome) {
        if (view.hasMore(applied)) continue
        break
      }
      if (!changes(next.resolution)) {
        const { unproven = [] } = next.resolution
        // That nobody has to sign in isn't settled by silence.
        const isUntold = !applied.security && !said.signIn && said.unproven?.includes('signIn')
        const left = isUntold ? [...unproven, 'signIn' as const] : unproven
        proposal = { success: true, resolution: { ...said, unproven: left } }
        break
      }
      proposal = next
    }
    if (!proposal.success || proposal.resolution.outcome || changes(proposal.resolution)) return proposal
    // What was open before is no news.
    const isNews = withOpen(gaps, proposal.resolution.unproven ?? []).length > gaps.length
    if (isNews) return proposal
    return { success: true, resolution: { ...proposal.resolution, outcome: 'insufficient' } }
  } catch (error) {
    return model.failure(error)
  }
}

/** Those that callers of this operation may use. */
function schemesOf({ security, securitySchemes }: ScanOperation, known: unknown): JsonObject {
  const used = new Set(listOf(security).flatMap((need) => Object.keys(recordOf(need))))
  const all = Object.entries({ ...recordOf(known), ...securitySchemes })
  return Object.fromEntries(all.filter(([name]) => used.has(name)))
}

/** It says more than which parts nothing proves. */
const changes = ({ outcome, confidence: _, rationale: __, unproven: ___, ...said }: GapResolution) =>
  !outcome && Object.keys(said).length > 0

const nothingToAsk: Proposal = {
  success: true,
  resolution: {
    outcome: 'insufficient',
    confidence: 'high',
    rationale: 'The model was not asked: it can close none of these gaps.',
  },
}
