import type {
  CredentialHome,
  CredentialWish,
  ForeignSecret,
} from '../../request/model/credentials/credential-home'
import { credentialWish, keptAtHome, type Leaving } from '../../request/model/credentials/credential-wish'
import { RequestFailure } from './request-failure'

export type GrantCredentials = (wish: CredentialWish) => Promise<boolean>

/** Watches over the credentials of one request, or of one connection. It asks for each thing once. */
export class CredentialGuard {
  readonly #answers = new Map<string, Promise<boolean>>()

  /** @param home with all that was granted meanwhile; without one there is nothing to watch over */
  constructor(
    public home: CredentialHome | undefined,
    private readonly grant: GrantCredentials,
  ) {}

  /** Secrets that were made for others. */
  get foreign(): readonly ForeignSecret[] {
    return this.home?.foreign ?? []
  }

  /** Fails for what would take a credential to a server that it isn't for, unless its user says so. */
  async letPass(leaving: Leaving, ledBy?: CredentialWish['ledBy']): Promise<void> {
    const wish = this.home && (await credentialWish(leaving, this.home, ledBy))
    if (wish) await this.ask(wish)
  }

  async ask(wish: CredentialWish): Promise<void> {
    const key = JSON.stringify([wish.origin, wish.foreign])
    const answer = this.#answers.get(key) ?? this.grant(wish)
    this.#answers.set(key, answer)
    if (!(await answer)) throw new RequestFailure(keptAtHome(wish), 'CREDENTIALS_KEPT')
    const given = wish.foreign.map(({ id }) => id)
    if (wish.origin) this.allow(wish.origin)
    this.home = this.home && {
      ...this.home,
      foreign: this.home.foreign.filter(({ id }) => !given.includes(id)),
    }
  }

  allow(...origins: string[]): void {
    this.home = this.home && { ...this.home, origins: [...this.home.origins, ...origins] }
  }
}
