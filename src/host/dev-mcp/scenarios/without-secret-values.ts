/*
 * Replaces the secrets of a scenario with variables before it is saved. It first gathers what the
 * requests send to sign in, then ties each such text to a variable, and only then rewrites the
 * scenario with that knowledge. The map of secrets to variables and the set of taken names are
 * shared by all the helpers inside, so one secret gets the same variable wherever it stands. Texts
 * get a reference in place of the secret, variables and data cells are left out, and a script that
 * holds one stops the whole with an error.
 */
import { knownSecrets } from '../../../base/known-secrets'
import { mapTexts } from '../../../base/map-texts'
import { inBraces, namesInBraces } from '../../../base/names-in-braces'
import { textOf } from '../../../base/record'
import { isSecretName } from '../../../base/secret-name'
import { uniqueName } from '../../../base/unique-name'
import type { OpenApiDocument } from '../../../openapi/document'
import { isApiKey } from '../../../openapi/secrets/credentials'
import { secretsWithin } from '../../../openapi/secrets/secrets-within'
import { asReference } from '../../../openapi/secrets/stand-in'
import { publicExample } from '../../../openapi/secrets/value'
import { withoutSecrets, withTheirParts } from '../../../openapi/secrets/without-secrets'
import { collectPlaceholders } from '../../../scenario/model/flow/placeholders'
import type { DataRow, ScenarioDefinition, ScenarioStep } from '../../../scenario/model/plan/scenario-plan'
import { signsIn } from '../security-schemes'

/**
 * What is kept on the disk has no secrets: they become variables, which each run is given. Where a value is sent tells
 * what it is, whatever it is called; and then it is a secret wherever else it stands.
 */
export function withoutSecretValues(
  scenario: ScenarioDefinition,
  document: OpenApiDocument,
): ScenarioDefinition {
  const { variables = {}, data, steps, ...others } = scenario
  // Names in use, whether defined or only referred to: a new variable must not take one of them
  // and so get its value.
  const names = new Set([...collectPlaceholders(scenario), ...Object.keys(variables)])
  const sent = sentToSignIn(scenario, document)
  // Variables that a sign-in value refers to: `{{word}}` in a key header makes `word` secret,
  // whatever it holds.
  const secretNames = new Set(sent.flatMap(({ text }) => namesInBraces(text)))
  const rows = [variables, ...(data ?? []), ...steps.flatMap(({ request }) => request?.data ?? [])]

  /** The variable that stands for a secret from now on. */
  const variableOf = new Map<string, string>()
  // A secret that has a variable keeps it, and `wanted` counts only for a new one. The parts of
  // the secret lead to the same variable.
  const name = (secret: string, wanted: string) => {
    const variable = variableOf.get(secret) ?? uniqueName(wanted, (each) => names.has(each), '')
    names.add(variable)
    for (const part of [secret, ...withTheirParts(secret)]) variableOf.set(part, variable)
    return variable
  }
  // A text with braces already reads a variable, so only written-out secrets need a new one.
  for (const { text, wanted } of sent) if (namesInBraces(text).length === 0) name(text, wanted)
  // Runs after the loop above, so that a value held by a secret variable leads to that variable:
  // with `word` set to "sesame", "sesame" elsewhere becomes `{{word}}`.
  for (const [variable, value] of rows.flatMap((row) => Object.entries(row)))
    if (secretNames.has(variable)) variableOf.set(value, variable)
  // Must follow both loops, since it takes the keys that they have put in the map.
  const known = knownSecrets([...variableOf.keys(), ...secretsWithin(scenario)])

  // What `secretsWithin` alone has found has no variable yet; it gets one, called after "secret",
  // when a text first shows it.
  const openText = (text: string) => withoutSecrets(text, known, (secret) => inBraces(name(secret, 'secret')))
  const open = <Value>(value: Value): Value => mapTexts(value, openText) as Value
  // An entry must pass by its name, by its use and by its value. `name` is that of the entry here,
  // not the function above.
  const isOpen = ([name, value]: [string, string]) =>
    !isSecretName(name) && !secretNames.has(name) && openText(value) === value
  // Drops the whole entry instead of putting a reference in its place.
  const openCells = (cells: DataRow): DataRow => Object.fromEntries(Object.entries(cells).filter(isOpen))
  const openStep = ({ request, ...step }: ScenarioStep, index: number): ScenarioStep => {
    if (!request) return open(step)
    const { values, data, scripts, ...told } = request
    const code = Object.values(scripts ?? {}).join('\n')
    // Code is compared, never rewritten: one changed character means that a secret stands in it.
    if (openText(code) !== code)
      throw new Error(
        `The script of step ${index + 1} holds a secret, and would be saved with it. Let it read a variable, as in pm.environment.get("token").`,
      )
    // Scripts return as they were, having passed the check. The values are opened first, and
    // `publicExample` gets the result.
    return {
      ...open(step),
      request: {
        ...open(told),
        ...(scripts && { scripts }),
        ...(values && { values: publicExample(open(values), asReference) as typeof values }),
        ...(data && { data: data.map(openCells) }),
      },
    }
  }
  return {
    ...open(others),
    variables: openCells(variables),
    ...(data && { data: data.map(openCells) }),
    steps: steps.map(openStep),
  }
}

/** What the requests carry to tell who sends them, without words such as "Bearer", and what a variable for it is called. */
function sentToSignIn({ steps }: ScenarioDefinition, document: OpenApiDocument) {
  const isSignIn = signsIn(document)
  // The pattern takes off a leading word only if a single word follows: "Bearer friend" gives
  // "friend", while "sesame" stays whole. Proxy-Authorization also asks for the name `token`.
  return steps.flatMap(({ request }) =>
    (['header', 'query', 'cookie'] as const).flatMap((place) =>
      Object.entries(request?.values?.[place] ?? {})
        .filter(([name, value]) => isSignIn(place, name) || isApiKey(name, textOf(value)))
        .map(([name, value]) => ({
          text: textOf(value).replace(/^[a-z]+ +(?=\S+$)/i, ''),
          wanted: /authorization$/i.test(name) ? 'token' : name,
        })),
    ),
  )
}
