import { findModelJson } from '../../ai/model/model-json'
import { clipped } from '../../base/clipped'
import { isRecord, type JsonObject } from '../../base/record'
import type { ScanOperation, ScanResult } from '../../codescan/model/records'
import { groupBy } from '../../openapi/import/group-by'
import { publicPart } from '../../openapi/secrets/document'
import type { ProgramOverview } from '../../source-code/evidence/program-overview'
import { unlessAborted } from '../abort-signals'
import { type Asking, Conversation } from './conversation'
import { aboutProgram } from './instructions'

const mostRoutes = 40
const longestNote = 3000

const isOfAnswer = /^(?:parse|output_)/

interface KnownProgram {
  /** What its last scan has found, in short. */
  found: JsonObject
  /** All files with handlers. */
  handlers: string[]
  notes?: Promise<JsonObject | undefined>
}

/**
 * What holds for all operations of a program. A model finds it out once, before it is asked about the first operation,
 * and until the folder is scanned again.
 */
export class KnownPrograms {
  readonly #all = new Map<string, KnownProgram>()

  has(root: string): boolean {
    return this.#all.has(root)
  }

  scanned(root: string, { project, report }: Pick<ScanResult, 'project' | 'report'>): void {
    const { operations, securitySchemes } = project
    const byFile = [...groupBy(operations, ({ origin }) => origin?.file ?? '').values()]
    const some = byFile.filter((_, at) => at % Math.ceil(byFile.length / mostRoutes) === 0)
    const callers = groupBy(operations, signInOf)
    this.#all.set(root, {
      found: {
        frameworks: report.frameworks,
        routes: some.map(([first]) => inShort(first!)),
        signIn: Object.fromEntries(Array.from(callers, ([name, all]) => [name, all.length])),
        ...(securitySchemes !== undefined && { securitySchemes: publicPart(securitySchemes) }),
      },
      handlers: byFile.flatMap(([first]) => first?.origin?.file ?? []),
    })
  }

  /**
   * Two who ask at a time wait for one answer. Where there is none, each goes on without.
   *
   * @param handler is known to answer requests, even if nothing was scanned lately
   */
  async notesOn(
    root: string,
    handler: string,
    asking: Asking,
    overviewOf: (handlers: string[]) => Promise<ProgramOverview>,
  ): Promise<JsonObject | undefined> {
    const program = this.#all.get(root) ?? { found: {}, handlers: [handler] }
    this.#all.set(root, program)
    const ask = async () => {
      asking.onStep?.('program')
      const model = new Conversation(aboutProgram, asking)
      try {
        const overview = await overviewOf(program.handlers)
        return notesIn(await model.ask({ ...program.found, ...overview }))
      } catch (error) {
        // Who can't answer this wouldn't the next time either; a service may be found again.
        if (!isOfAnswer.test(model.failure(error).reason)) program.notes = undefined
        return undefined
      }
    }
    program.notes ??= ask()
    return unlessAborted(asking.signal, program.notes)
  }

  /** Who has looked into one of its operations may know better: the next ones hear of it. */
  async correct(root: string, said: string): Promise<void> {
    const notes = await this.#all.get(root)?.notes
    if (!notes) return
    const known = String(notes.corrections ?? '')
    if (!known.includes(said)) notes.corrections = clipped(`${known}${said}\n`, longestNote)
  }
}

const inShort = ({ method, path, origin }: ScanOperation) =>
  `${method.toUpperCase()} ${path} (${origin?.file}:${origin?.line})`

function signInOf({ gaps, security }: ScanOperation): string {
  if (gaps.includes('auth-unknown')) return 'unknown'
  if (!Array.isArray(security) || security.length === 0) return 'anybody'
  return security.map((need) => Object.keys(Object(need)).join(' and ') || 'anybody').join(' or ')
}

/** Texts by their topics; whatever else a model writes helps nobody. */
function notesIn(content: string): JsonObject | undefined {
  const notes = findModelJson(content, isRecord)
  const told = Object.entries(Object(notes)).flatMap(([topic, note]) => {
    const text = typeof note === 'string' ? note : JSON.stringify(note)
    return text ? [[topic, clipped(text, longestNote)]] : []
  })
  return told.length > 0 ? Object.fromEntries(told) : undefined
}
