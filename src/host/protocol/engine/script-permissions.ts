import { namesInBraces } from '../../../base/names-in-braces'
import { credentialsOf } from '../../../openapi/secrets/secrets-of-exchange'
import { withoutSecrets } from '../../../openapi/secrets/without-secrets'
import { isAtHome } from '../../../request/model/credentials/credential-home'
import { wishFor } from '../../../request/model/credentials/credential-wish'
import type { CredentialGuard } from '../../network/credential-guard'
import { RequestFailure } from '../../network/request-failure'
import type { Grant } from '../wish'
import type { Cookies } from './cookies'
import { headerRecord } from './draft'
import type { Outgoing } from './outgoing'
import type { RequestOrder } from './request-order'
import type { Received } from './send'

const notAllowed = (host: string) =>
  `A script wanted to speak to ${host}, which this run doesn’t test, and nobody has allowed it.`

/** What the scripts of a request may do beside it. Fails where somebody says no. */
export class ScriptPermissions {
  readonly #hosts = new Map<string, Promise<boolean>>()
  #hasHeardSecrets = false

  constructor(
    private readonly order: RequestOrder,
    private readonly guard: CredentialGuard,
    private readonly grant: Grant,
    private readonly cookies: Cookies,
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
    if (!home || (await isAtHome(origin, { ...home, environments: [] })) || !(await this.#knowsSecrets()))
      return
    await this.guard.ask(wishFor(home, [], { origin, ledBy: 'script' }))
  }

  async #letReach(host: string): Promise<void> {
    const answer = this.#hosts.get(host) ?? this.grant({ host })
    this.#hosts.set(host, answer)
    if (!(await answer)) throw new RequestFailure(notAllowed(host), 'SCRIPT_FAILED')
    // That question has named credentials as well.
    this.guard.allow(`http://${host}`, `https://${host}`)
  }

  /** An answer that a script gets to read. It may let somebody in by itself. */
  hears({ header, body }: Pick<Received, 'header' | 'body'>): void {
    this.#hasHeardSecrets ||=
      credentialsOf(null, { headers: headerRecord(header), body: String(body) }).length > 0
  }

  /** Of its user, or of a server that knows him: whoever is signed in by cookies gets answers for his eyes alone. */
  async #knowsSecrets(): Promise<boolean> {
    const written = JSON.stringify(this.order.values ?? {})
    return (
      this.#hasHeardSecrets ||
      (this.guard.home?.secrets.length ?? 0) > 0 ||
      withoutSecrets(written) !== written ||
      (await this.cookies.all()).length > 0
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
