import { isSecretValue } from '../../base/secret-name'
import { withoutMadeUp } from './made-up'
import { isOpen } from './open-value'
import { asGivenInCode } from './stand-in'
import { withoutSecrets } from './without-secrets'

/** In these a value is written as it is; in a program it would be the name of something else. */
const settings =
  /\.(?:cfg|cnf|conf|env|ini|properties|toml|ya?ml)(?:\.\w+)?$|(?:^|\/)\.(?:env|netrc|npmrc|pypirc)\b/i
const setting =
  /^([ \t]*(?:-[ \t]+)?["']?([\w.-]{1,80})["']?[ \t]*[:=][ \t]*)([^\s"'#&*|>{[][^\n#]*?)(?=[ \t]*(?:#.*)?$)/gm

/**
 * Source code as others may read it. Each line keeps its number, and a committed secret says that it is one: by its name
 * and place, or since nobody could remember it.
 */
export function publicSource(source: string, path = ''): string {
  const named = settings.test(path)
    ? source.replace(setting, (all, before: string, name: string, value: string) =>
        isSecretValue(name, value) && !isOpen(value) ? before + asGivenInCode(value) : all,
      )
    : source
  return withoutMadeUp(withoutSecrets(named, [], asGivenInCode), asGivenInCode)
}
