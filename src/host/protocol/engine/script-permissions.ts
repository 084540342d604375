import { knownSecrets } from '../../../base/known-secrets'
import { namesInBraces } from '../../../base/names-in-braces'
import { isCredentialHeader } from '../../../openapi/secrets/credential-header'
import { isAtHome } from '../../../request/model/credentials/credential-home'
import { wishFor } from '../../../request/model/credentials/credential-wish'
import type { CredentialGuard } from '../../network/credential-guard'
import { RequestFailure } from '../../network/request-failure'
import type { Grant } from '../wish'
import type { Outgoing } from './outgoing'
import type { RequestOrder } from './request-order'
import { scopesOf } from './scopes'

const notAllowed = (host: string) =>
  `A script wanted to speak to ${host}, which this run doesn’t test, and nobody has allowed it.`

/** What the scripts of a request may do beside it. Fails where somebody says no. */
export class ScriptPermissions {
  readonly #hosts = new Map<string, Promise<boolean>>()

  constructor(
    private readonly order: RequestOrder,
    private readonly guard: CredentialGuard,
    private readonly grant: Grant,
  ) {}

  /**
   * A script finds no secret that was made for others: it could send them home in any writing. One that names such a
   * secret means to use it, which is for its user to say.
   */
  async letRead(code: string): Promise<void> {
    const { home, foreign } = this.guard
    const filled = /\breplaceIn\b/.test(code) ? namesInBraces(JSON.stringify(this.order.values ?? {})) : []
    const named = foreign.filter(({ name }) => filled.includes(name) || isRead(name, code))
    if (home && named.length > 0) await this.guard.ask(wishFor(home, named, { ledBy: 'script' }))
  }

  /** What a script sends, or where it has turned its request, could carry all that it knows to anybody. */
  async letSpeak({ url }: Outgoing): Promise<void> {
    const { host, origin } = new URL(url)
    const { knownHosts } = this.order
    if (knownHosts) {
      if (!knownHosts.includes(host)) await this.#letReach(host)
      return
    }
    const { home } = this.guard
    if (!home || (await isAtHome(origin, { ...home, environments: [] })) || !this.#knowsSecrets()) return
    await this.guard.ask(wishFor(home, [], { origin, ledBy: 'script' }))
  }

  async #letReach(host: string): Promise<void> {
    const answer = this.#hosts.get(host) ?? this.grant({ host })
    this.#hosts.set(host, answer)
    if (!(await answer)) throw new RequestFailure(notAllowed(host), 'SCRIPT_FAILED')
    // That question has named credentials as well.
    this.guard.allow(`http://${host}`, `https://${host}`)
  }

  #knowsSecrets(): boolean {
    const { values } = this.order
    const hidden = new Set(this.guard.foreign.map(({ value }) => value))
    const known = Object.values(scopesOf(this.order)).flatMap((scope) => Object.values(scope))
    const seen = JSON.stringify([known.filter((value) => !hidden.has(value)), values])
    return (
      knownSecrets(this.guard.home?.secrets ?? []).foundIn(seen).length > 0 ||
      Object.entries(values?.header ?? {}).some(([name, value]) => isCredentialHeader(name, String(value)))
    )
  }
}

/** Whether a script asks for the variable by its name; whoever only sets one brings a value of its own. */
function isRead(name: string, code: string): boolean {
  const written = name.replace(/[^\w\s]/g, '\\$&')
  return new RegExp(
    String.raw`(?<!\b(?:un)?set\(\s*)(["'\x60])${written}\1|\{\{\s*${written}\s*\}\}|\b(?:environment|globals)\.${written}\b`,
  ).test(code)
}
