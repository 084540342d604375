import { isTelling } from '../../base/known-secrets'
import { isPlainWord } from '../../base/plain-word'
import { looksRandom, mayNameSecret, spokenName } from '../../base/secret-name'
import { isFoundElsewhere } from '../../openapi/secrets/without-secrets'
import { isSecretVariable, type Variable } from './variables'

type NamedValue = Pick<Variable, 'name' | 'value' | 'secret'>

/** People call so what they sign in with; elsewhere these words mean other things. */
const signsIn = /\b(?:auth|basic|bearer|credentials?|key|login|oauth\d?|otp|pin|pw|session|sid)\b/

const isCalledSecret = ({ name }: NamedValue): boolean =>
  mayNameSecret(name.trim()) || signsIn.test(spokenName(name))

/** "api.example.com/v1", "127.0.0.1:3000", and what programs call their records. */
const addressOrId =
  /^(?:[a-z\d-]+(?:\.[a-z\d-]+)+(?::\d+)?(?:\/[\w./-]*)?|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i

/** A script keeps the key that a server has handed out under any name. */
const couldLetIn = (value: string): boolean => !isPlainWord(value) && !addressOrId.test(value)

/**
 * Those whose values nobody else may see, wherever they stand.
 *
 * @param signingIn the names that sign-ins fill in
 */
export const secretVariables = <V extends NamedValue>(
  variables: readonly V[],
  signingIn: ReadonlySet<string> = new Set(),
): V[] =>
  variables.filter(
    (variable) =>
      isSecretVariable(variable) ||
      signingIn.has(variable.name.trim()) ||
      ((isCalledSecret(variable) || couldLetIn(variable.value.trim())) &&
        isFoundElsewhere(variable.value.trim())),
  )

export const secretValues = (variables: readonly NamedValue[], signingIn?: ReadonlySet<string>): string[] =>
  secretVariables(variables, signingIn).map(({ value }) => value.trim())

/** Whether a model may read the value beside its name: who only uses the name needs no keys, nor what looks like one. */
export const isOpenVariable = (variable: NamedValue): boolean => {
  const value = variable.value.trim()
  return (
    !isSecretVariable(variable) &&
    !(isCalledSecret(variable) && isTelling(value)) &&
    (addressOrId.test(value) || !(looksRandom(value) || (couldLetIn(value) && isFoundElsewhere(value))))
  )
}
