import type { CredentialWish } from '../../request/model/credentials/credential-home'

/**
 * What a request may only do once somebody has said so: let a script of a plan speak to a host that the plan doesn't
 * test, or take credentials to a server that nobody has chosen for them.
 */
export type Wish = { host: string } | CredentialWish

export type Grant = (wish: Wish) => Promise<boolean>
