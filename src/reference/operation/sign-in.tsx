import { KeyRound } from 'lucide-react'
import { useText } from '../localization'
import type { Credential } from '../model/sign-in'

/** What a caller must bring along: one of the choices. */
export function SignIn({ choices }: { choices: Credential[][] }) {
  const text = useText()
  if (choices.length === 0) return null
  return (
    <div className="kre-oas-sign-in">
      <KeyRound role="img" aria-label={text('Authentication')} size={14} />
      <ul>
        {choices.map((credentials, position) => (
          <li key={position}>
            {credentials.length === 0 && text('Optional')}
            {credentials.map(({ kind, details }, place) => (
              <span key={place}>
                {place > 0 && ' + '}
                {text(kind)}
                {details.map((detail) => (
                  <code key={detail}>{detail}</code>
                ))}
              </span>
            ))}
          </li>
        ))}
      </ul>
    </div>
  )
}
