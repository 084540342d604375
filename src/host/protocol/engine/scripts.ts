import { randomUUID } from 'node:crypto'
import type { Context } from 'postman-sandbox/lib/postman-sandbox'
import { isRecord } from '../../../base/record'
import type { ProtocolSendOptions } from '../../../bridge/services/protocol'
import {
  mostScriptOutput,
  mostScriptRequests,
  type ScriptOutput,
  type ScriptReport,
  type ScriptRequest,
  type ScriptRun,
} from '../../../request/model/script-report'
import type { Cookies } from './cookies'
import type { Draft, Field } from './draft'
import { only, type Scopes, scopesOf } from './scopes'
import { withBeginning } from './script-beginning'
import { takeScriptProcess } from './script-pool'
import { asScope, draftFrom, messageOf, valuesOf } from './script-values'

export { expectScripts } from './script-pool'

interface ScriptAnswer {
  code: number
  status: string
  header: Field[]
  stream: { type: 'Base64'; data: string }
  responseTime: number
}

export interface ScriptContext {
  response: ScriptAnswer
  cookies: object[]
}

/** More than anybody reads; a script in a loop would else fill the memory. */
const longestOutput = 2 ** 25

const testsSkipped = 'The tests did not run: they need the whole answer.'

/** Sends a request of a script's own. */
type SendForScript = (request: Draft, auth: unknown) => Promise<ScriptContext>

/** What another request has left in the local scope gives way to a value that a script sets anew elsewhere. */
function withNewest(before: Scopes, after: Scopes): Scopes {
  const { local, ...wider } = after
  const isOutdated = (name: string) =>
    local[name] === before.local[name] &&
    Object.entries(wider).some(([scope, values]) => {
      const value = values[name]
      return value !== undefined && value !== before[scope as keyof Scopes][name]
    })
  return { ...wider, local: Object.fromEntries(Object.entries(local).filter(([name]) => !isOutdated(name))) }
}

/** Runs the scripts of one request and writes down what they did. */
export class Scripts {
  readonly report: ScriptReport = { prerequest: [], test: [], assertions: [], passed: true, console: [] }
  /** A script has decided that the request stays at home. */
  skipsRequest = false
  /** It starts while the request is on its way. */
  readonly #process = takeScriptProcess()

  /** Of the lines in the report's console, and of all together. */
  readonly #lengths: number[] = []
  #printed = 0

  /** As the last script has left them. */
  scopes: Scopes

  constructor(
    private readonly order: ProtocolSendOptions,
    /** Variables that are not for its eyes. */
    private readonly hidden: readonly { name: string; value: string }[],
    private readonly signal: AbortSignal,
    private readonly cookies: Cookies,
    private readonly send: SendForScript,
  ) {
    this.scopes = scopesOf(order)
  }

  end(): void {
    this.#process.end()
  }

  readonly #isHidden = (name: string, value: string): boolean =>
    this.hidden.some((secret) => secret.name === name && secret.value === value)

  /** Answers the request as the script has left it. */
  async run(
    phase: 'prerequest' | 'test',
    code: string,
    request: Draft,
    answer: ScriptContext | Pick<ScriptContext, 'cookies'>,
  ): Promise<Draft> {
    const id = randomUUID()
    const entry: ScriptRun = { target: phase }
    const stopListening = this.#listen(await this.#process.context, id, entry)
    const unseen = only(this.scopes, this.#isHidden)
    const seen = only(this.scopes, (name, value) => !this.#isHidden(name, value))
    const { globals, collection, environment, local } = seen
    const { baseUrl } = this.order
    const context = {
      globals: asScope(globals),
      collectionVariables: asScope(collection),
      environment: { ...asScope(environment), name: this.order.environmentName },
      _variables: asScope(local),
      // Between the environment and the local variables, as in {{baseUrl}}.
      data: baseUrl ? { baseUrl } : {},
      request,
      ...answer,
    }
    try {
      const { error, result } = await this.#process
        .execute(
          { listen: phase, script: { exec: [withBeginning(code)] } },
          {
            id,
            context,
            // Collections set themselves up in the first of their rounds.
            cursor: { iteration: 0, cycles: 1 },
            legacy: { _itemName: this.order.requestName },
            disabledAPIs: ['vault', 'datasets', 'execution.runRequest'],
          },
          this.signal,
          // Honest work takes its time; but whoever waits should hear more than that the request took too long.
          this.order.timeoutMs ? this.order.timeoutMs / 2 : undefined,
        )
        .catch((error) => {
          // An answer that has come is shown, whatever becomes of the script that was to check it.
          if ('response' in answer) return { error, result: undefined }
          throw error
        })
      if (error) entry.error ??= { message: messageOf(error) }
      if (isRecord(result)) {
        this.scopes = withNewest(this.scopes, {
          globals: { ...unseen.globals, ...valuesOf(result.globals) },
          collection: { ...unseen.collection, ...valuesOf(result.collectionVariables) },
          environment: { ...unseen.environment, ...valuesOf(result.environment) },
          local: { ...unseen.local, ...valuesOf(result._variables) },
        })
      }
      // Whole maps: the page takes a name that is missing for one that the script has removed.
      Object.assign(entry, this.scopes)
      if (entry.error) {
        this.report.passed = false
        this.#print('error', [entry.error.message])
      }
      this.report[phase].push(entry)
      return isRecord(result) && isRecord(result.request) ? draftFrom(result.request, request) : request
    } finally {
      stopListening()
    }
  }

  /** Nobody should take an answer for tested of which only the beginning has come. */
  skipTests(): void {
    const entry = { target: 'test', error: { message: testsSkipped } }
    this.report.test.push(entry)
    this.report.passed = false
    this.#print('error', [testsSkipped])
  }

  /** Whoever reads what a request did has to know of those that its scripts have made. */
  async #note({ method, url }: Draft, sending: Promise<ScriptContext>): Promise<ScriptContext> {
    this.report.requests ??= []
    const { requests } = this.report
    const entry: ScriptRequest = { method, url: url.replace(/[?#].*/s, '') }
    if (requests.length < mostScriptRequests) requests.push(entry)
    try {
      const sent = await sending
      entry.status = sent.response.code
      return sent
    } catch (error) {
      entry.error = messageOf(error)
      throw error
    }
  }

  #print(level: ScriptOutput['level'], messages: unknown[], length = 0): void {
    const { console } = this.report
    console.push({ at: Date.now(), level, messages })
    this.#lengths.push(length)
    this.#printed += length
    while (console.length > mostScriptOutput || (this.#printed > longestOutput && console.length > 1)) {
      const { leftOut = 0 } = console.shift()!
      console[0]!.leftOut = leftOut + 1
      this.#printed -= this.#lengths.shift()!
    }
  }

  #listen(context: Context, id: string, entry: ScriptRun): () => void {
    const listeners: Record<string, (...args: never[]) => void> = {
      console: (_cursor: unknown, level: ScriptOutput['level'], printed: string) => {
        const messages = JSON.parse(printed) as unknown[]
        // Our own snippets use what the library would rather see go.
        if (/^Using "\w+" is deprecated\./.test(String(messages[0]))) return
        this.#print(level, messages, printed.length)
      },
      [`execution.assertion.${id}`]: (_cursor: unknown, assertions: ScriptReport['assertions']) => {
        for (const { name, passed, skipped, error } of assertions) {
          this.report.assertions.push({
            name: String(name),
            passed,
            skipped,
            ...(error && { error: { message: messageOf(error) } }),
          })
          if (!passed && !skipped) this.report.passed = false
        }
      },
      [`execution.error.${id}`]: (_cursor: unknown, error: unknown) => {
        entry.error ??= { message: messageOf(error) }
      },
      [`execution.skipRequest.${id}`]: () => {
        this.skipsRequest = true
      },
      [`execution.cookies.${id}`]: (call: string, _action: string, method: string, args: unknown[]) =>
        this.cookies.serve(String(this.order.serverUrl), method, args, (error, found) =>
          context.dispatch(`execution.cookies.${id}`, call, error, found),
        ),
      [`execution.request.${id}`]: async (_cursor: unknown, _id: string, call: string, request: unknown) => {
        const respond = (error: unknown, response?: unknown, history?: unknown) =>
          context.dispatch(`execution.response.${id}`, call, error, response, history)
        try {
          const { auth } = request as { auth?: unknown }
          const draft = draftFrom(request)
          const { response, cookies } = await this.#note(draft, this.send(draft, auth))
          respond(null, response, { cookies })
        } catch (error) {
          respond({ message: messageOf(error), code: isRecord(error) ? error.code : undefined })
        }
      },
    }
    for (const [event, listener] of Object.entries(listeners)) context.on(event, listener as never)
    return () => {
      for (const [event, listener] of Object.entries(listeners)) context.off(event, listener as never)
    }
  }
}
