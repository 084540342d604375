/*
 * Reduces one step of a model's reply to the members that the runner takes.
 * `normalizeScenarioStep` reads what names the operation, then `requestOf` passes the parts of the
 * request to their readers. These give undefined when nothing usable is left, so empty parts, and
 * in the end an empty request, disappear. Unusable extractions, assertions and rows cost a
 * warning, misplaced values vanish silently, and a bad script throws, which ends the reading of
 * the step.
 */
import { present } from '../../../base/members'
import { isRecord, type JsonObject } from '../../../base/record'
import { readText } from '../../../openapi/navigation/read-members'
import type { Translate } from '../../../request/model/translate'
import { checkKinds } from '../checks/check-kinds'
import { normalizeDataRows } from './data-rows'
import { normalizeAssertion } from './normalize-assertion'
import {
  planLimits,
  type ScenarioExtract,
  type ScenarioRequest,
  type ScenarioStep,
  type ScenarioValues,
} from './scenario-plan'

/**
 * A step as the runner takes it; nothing for one that names no operation. Fails for a script that would not run.
 *
 * @param number as people count
 */
export function normalizeScenarioStep(
  value: unknown,
  warnings: string[],
  number: number,
  t: Translate,
): ScenarioStep | undefined {
  if (!isRecord(value)) return undefined
  const ref = readText(value.ref)
  const method = readText(value.method)
  const path = readText(value.path)
  // A method without a path, or a path without a method, names no operation. Where a `ref` is
  // given as well, it wins and the pair is dropped.
  if (!ref && !(method && path)) return undefined
  const name = readText(value.name)
  const request = isRecord(value.request) ? requestOf(value.request, warnings, `Step ${number}`, t) : {}
  // Built from known members alone, so an `id` that the model made up does not get through. `skip`
  // has to be the boolean true; the text "true" does not count.
  return {
    ...(ref ? { ref } : { method: method!.toUpperCase(), path }),
    ...(name && { name }),
    ...(value.skip === true && { skip: true }),
    ...(Object.keys(request).length > 0 && { request }),
  }
}

/**
 * Without `values`, the request itself is searched for them, so `headers` or `body` written
 * directly under it are still found.
 */
function requestOf(given: JsonObject, warnings: string[], label: string, t: Translate): ScenarioRequest {
  const warn = (text: string) => warnings.push(`${label}: ${text}`)
  return present({
    scripts: scriptsOf(given.scripts, label),
    // Some models leave out what holds them.
    values: valuesOf(given.values ?? given),
    serverUrl: readText(given.serverUrl),
    extract: usableEntries(given.extract, normalizeExtract, warn, {
      limit: planLimits.extracts,
      noun: 'variable extraction',
      problem: 'could not be read',
    }),
    assertions: usableEntries(given.assertions, (entry) => normalizeAssertion(entry, t), warn, {
      limit: planLimits.assertions,
      noun: 'assertion',
      problem: 'did not match a supported check',
      advice: ` Ask the AI to reissue them using ${eitherOf(Object.keys(checkKinds))}.`,
    }),
    data: normalizeDataRows(given.data, planLimits.stepRows, label, warnings),
  })
}

const eitherOf = (names: string[]): string => new Intl.ListFormat('en', { type: 'disjunction' }).format(names)

/**
 * Keeps a group with nothing in it from counting as a member of the request.
 */
const presentOrNothing = <Members extends JsonObject>(members: Members): Members | undefined => {
  const kept = present(members) as Members
  return Object.keys(kept).length > 0 ? kept : undefined
}

function scriptsOf(given: unknown, label: string): ScenarioRequest['scripts'] {
  if (!isRecord(given)) return undefined
  const script = (phase: 'preRequest' | 'test'): string | undefined => {
    const code = given[phase]
    if (code === undefined) return undefined
    // A script fails where other entries are trimmed or dropped with a warning, as a shortened one
    // could do something else than what was written. Null is no string either, so it fails too.
    if (typeof code !== 'string') throw new Error(`${label}: ${phase} script must be a string.`)
    if (!code.trim()) return undefined
    if (code.length > planLimits.script) {
      throw new Error(`${label}: ${phase} script exceeds ${planLimits.script} characters.`)
    }
    // Trimming serves just the test for blank code; what is kept has its spaces as written.
    return code
  }
  return presentOrNothing({ preRequest: script('preRequest'), test: script('test') })
}

function valuesOf(given: unknown): ScenarioValues | undefined {
  if (!isRecord(given)) return undefined
  // A place that is not an object, such as a query given as plain text, is left out without a
  // warning.
  const place = (name: string) => (isRecord(given[name]) ? given[name] : undefined)
  return presentOrNothing({
    path: place('path'),
    query: place('query'),
    header: place('header') ?? place('headers'),
    cookie: place('cookie'),
    querystring: place('querystring'),
    // Null is a body of its own.
    body: given.body,
    contentType: readText(given.contentType),
  })
}

export function normalizeExtract(value: unknown): ScenarioExtract | undefined {
  const given = isRecord(value) ? value : {}
  const name = readText(given.name)
  const path = readText(given.path)
  const key = readText(given.key)
  if (!name) return undefined
  // The default applies when `from` is absent: { name, path } reads the body and { name, key } a
  // header. Any other source than body, header or status, or one without the path or key it needs,
  // gives undefined.
  const { from = path ? 'body' : 'header' } = given
  if (from === 'body' && path) return { name, from, path }
  if (from === 'header' && key) return { name, from, key }
  return from === 'status' ? { name, from } : undefined
}

function usableEntries<Entry>(
  given: unknown,
  read: (entry: unknown) => Entry | undefined,
  warn: (text: string) => void,
  { limit, noun, problem, advice = '' }: { limit: number; noun: string; problem: string; advice?: string },
): Entry[] | undefined {
  if (!Array.isArray(given)) return undefined
  const taken = given.slice(0, limit)
  // `map` passes the index as a second argument. That is why `normalizeAssertion`, whose second
  // parameter is `t`, comes wrapped in a function of one parameter.
  const usable = taken.map(read).filter((entry) => entry !== undefined)
  const dropped = taken.length - usable.length
  if (given.length > limit) warn(`only the first ${limit} of ${given.length} ${noun}s were kept.`)
  if (dropped > 0) {
    // The noun follows the number taken and the verb the number dropped: "1 of 1 assertion was",
    // but "1 of 12 assertions was".
    const nouns = taken.length === 1 ? noun : `${noun}s`
    const were = dropped === 1 ? 'was' : 'were'
    warn(`${dropped} of ${taken.length} ${nouns} ${problem} and ${were} ignored.${advice}`)
  }
  return usable.length > 0 ? usable : undefined
}
