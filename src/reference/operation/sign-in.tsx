/*
 * Tells how a caller can authenticate: a compact list of alternatives, each made of credentials
 * needed together, and below it a fold with the explanations. The outer array means "or" and the
 * inner one "and". The explanations are gathered from all the choices, and the fold is left out if
 * there are none.
 */
import { KeyRound } from '../../ui-kit/icons'
import { Markdown } from '../../ui-kit/markdown/markdown'
import { useText } from '../localization'
import type { Credential } from '../model/sign-in'
import { webAddress } from '../web-address'
import { Unfolding } from './unfolding'

/** What a caller must bring along: one of the choices. Where it comes from is told to who asks. */
export function SignIn({ choices }: { choices: Credential[][] }) {
  const text = useText()
  // No choices and one empty choice differ: [] draws nothing, while [[]] draws a list with
  // "Optional".
  if (choices.length === 0) return null
  // Keyed by name, so a credential used in several choices is explained once: [[key], [key,
  // login]] flattens to three entries but yields at most two explanations. For a repeated name the
  // last entry wins and keeps the first one's position. Scopes count only if at least one has a
  // meaning, as their names already stand in the list.
  const explained = new Map(
    choices
      .flat()
      .filter(({ description, hint, addresses, scopes }) =>
        Boolean(description || hint || addresses.length > 0 || scopes.some(({ meaning }) => meaning)),
      )
      .map((credential) => [credential.name, credential]),
  )
  return (
    <>
      <div className="kre-oas-sign-in">
        <KeyRound role="img" aria-label={text('Authentication')} size={14} />
        <ul>
          {choices.map((credentials, position) => (
            <li key={position}>
              {credentials.length === 0 && text('Optional')}
              {credentials.map(({ name, kind, place, scopes }, at) => (
                <span key={name}>
                  {at > 0 && ' + '}
                  {text(kind)}
                  {place && <code>{place}</code>}
                  {scopes.map((scope) => (
                    <code key={scope.name} title={scope.meaning}>
                      {scope.name}
                    </code>
                  ))}
                </span>
              ))}
            </li>
          ))}
        </ul>
      </div>
      {explained.size > 0 && (
        <Unfolding title={text('How to sign in')}>
          {[...explained.values()].map((it) => (
            <Explanation key={it.name} credential={it} />
          ))}
        </Unfolding>
      )}
    </>
  )
}

/**
 * Mounted only once the fold is opened, since Unfolding builds its children then.
 */
function Explanation({ credential }: { credential: Credential }) {
  const text = useText()
  const { kind, name, hint, description, addresses, scopes } = credential
  return (
    <section>
      <h4>
        {text(kind)} <code>{name}</code>
      </h4>
      {hint && <p>{text(hint)}</p>}
      {description && <Markdown className="kre-oas-markdown" text={description} />}
      <dl>
        {addresses.map(({ label, url, flow }, position) => (
          <div key={position}>
            <dt>
              {text(label)} {flow && <small>{flow}</small>}
            </dt>
            <dd>
              <Address url={url} />
            </dd>
          </div>
        ))}
        {scopes.map(({ name: scope, meaning }) => (
          <div key={scope}>
            <dt>
              <code>{scope}</code>
            </dt>
            <dd>{meaning}</dd>
          </div>
        ))}
      </dl>
    </section>
  )
}

function Address({ url }: { url: string }) {
  // Only an address that webAddress accepts becomes a link, to the address it returned. Otherwise
  // the url is shown as plain text, so the reader still sees what the document says.
  const href = webAddress(url)
  return href ? (
    <a href={href} target="_blank" rel="noopener noreferrer">
      {url}
    </a>
  ) : (
    url
  )
}
