import type { AuthConfig } from '../../../request/model/auth/auth-config'
import type { ScenarioStep } from '../plan/scenario-plan'

/** Whether a step signs in as the others do: not one that brings its own credential, or wants to be refused. */
export const takesSignIn = (step: ScenarioStep, auth: AuthConfig): boolean =>
  !wantsRefusal(step) && !signsInItself(step, auth)

const wantsRefusal = ({ request: { assertions = [] } = {} }: ScenarioStep): boolean =>
  assertions.some((check) => check.assert === 'status' && check.value === 401)

function signsInItself({ request: { values } = {} }: ScenarioStep, { type, key = '' }: AuthConfig): boolean {
  const place = type === 'apikey' ? key.toLowerCase() : 'authorization'
  const own = Object.keys({ ...values?.header, ...values?.query, ...values?.cookie })
  return own.some((name) => name.toLowerCase() === place)
}
