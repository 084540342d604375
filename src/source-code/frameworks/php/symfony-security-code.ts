/*
 * Gathers the security settings that a program states through PHP calls. `readSecurityCode` walks
 * the paths of the program and calls extension methods and the functions that `security.php` files
 * give back, each with an object from outside. The natives in `securityCalls` answer what is
 * called on that object and push what they hear to the list that `saidByCode` keeps for the
 * tracer. A chain of calls goes on filling an entry that was already pushed, because the list and
 * the `data` of the outside value share one object.
 */
import { recordOf } from '../../../base/record'
import { plainValue } from '../../libraries/written-schemas'
import type { Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { oneOf, outside, plainTextOf, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { methodOf } from '../marks'

// Settings of the framework's security that a program says in PHP.

const container = 'ContainerConfigurator'
const setting = 'symfony.Setting'

/** `[TokenAuthenticator::class]` */
const namesIn = (value: Value): string[] | undefined => {
  // An item counts if it is a type of the program or an outside value whose first type has a name;
  // the others give `[]`, which `flatMap` drops.
  const one = oneOf(value)
  const names = (one.is === 'list' ? one.items : []).map(oneOf).flatMap((item) => {
    const type = item.is === 'outside' ? item.types?.[0]?.type : undefined
    return item.is === 'type' ? item.code.name : type?.is === 'named' ? type.name : []
  })
  // An empty list would stop the `??` of the caller, which then could not fall back to
  // `plainValue`.
  return names.length > 0 ? names : undefined
}
/**
 * Folders between are allowed: `config/packages/security.php` matches, `config/my_security.php`
 * does not.
 */
const isSecurityCode = /(?:^|\/)config\/(?:[\w-]+\/)*security\.php$/
/** What each of them says, in the form of the other files. */
export const saidByCode = once((): unknown[] => [])

const noteExtension: Native = ({ tracer, args: [name, said], self }) => {
  if (plainTextOf(name) === 'security') saidByCode(tracer).push(plainValue(said))
  return self
}

/** `$container->extension('security', ['access_control' => […]])` */
export const securityCalls: Record<string, Native> = {
  [`${container}.extension`]: noteExtension,
  ...each('ContainerBuilder.prependExtensionConfig ContainerBuilder.loadFromExtension', noteExtension),
  // `$config->accessControl()->path('^/orders')->roles(['ROLE_USER'])`
  'SecurityConfig.accessControl': ({ tracer, args }) => {
    // This same object goes into the list and into `data`, so a later `->roles([…])` still reaches
    // the entry; a copy would lose it.
    const entry = recordOf(plainValue(args[0]))
    saidByCode(tracer).push({ access_control: [entry] })
    return outside(setting, { data: entry })
  },
  'SecurityConfig.firewall': ({ tracer, args: [name, said] }) => {
    const entry = recordOf(plainValue(said))
    saidByCode(tracer).push({ firewalls: { [plainTextOf(name) ?? '']: entry } })
    return outside(setting, { data: entry })
  },
  'SecurityConfig.*': () => outside(setting, { data: {} }),
  /** What has no value of its own begins a part: `->formLogin()->checkPath('/login')`. */
  [`${setting}.*`]: ({ self, args: [value], data }) => {
    const one = oneOf(self)
    const about = (one.is === 'outside' ? one.data : {}) as Record<string, unknown>
    // The name called becomes the key of the settings: `checkPath` gives `check_path`.
    const name = String(data).replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
    // With a value, the same part is returned and the next call sets its neighbour. Without one,
    // the chain moves into a new part: `->formLogin()->checkPath('/login')` leaves `{ form_login:
    // { check_path: '/login' } }`.
    if (value) {
      about[name] = namesIn(value) ?? plainValue(value)
      return one
    }
    const part = {}
    about[name] = part
    return outside(setting, { data: part })
  },
}

const setsSecurity = /(?:ExtensionConfig|loadFromExtension)\(\s*['"]security['"]/

/** An extension may add to the settings: `$container->prependExtensionConfig('security', […])`. */
function readExtension(tracer: Tracing, path: string): void {
  const { program } = tracer
  // The text of the whole file is tested before its module is asked for, and then each method by
  // its own lines, so that only methods naming these settings are called.
  if (!setsSecurity.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))) return
  const module = program.module(path)
  for (const { code } of module?.types.values() ?? [])
    for (const method of code.methods)
      if (setsSecurity.test(program.excerpt(path, method.line, method.lastLine)))
        tracer.limited(5000, () =>
          tracer.call(methodOf(method, code, module!), [outside('ContainerBuilder')], module!),
        )
}

/** Settings may be functions, too. */
export function readSecurityCode(tracer: Tracing): void {
  for (const path of tracer.program.paths) {
    if (/(?:Extension|Bundle|Kernel)\.php$/.test(path)) readExtension(tracer, path)
    const module = isSecurityCode.test(path) ? tracer.program.module(path) : undefined
    if (!module) continue
    // The module has to run first, as `module.result` is read right after.
    tracer.run(module)
    const make = oneOf(module.result)
    const [first] = make.is === 'function' ? make.code.parameters : []
    // The type of the first parameter decides which natives answer: `SecurityConfig $security`
    // gets the fluent ones, anything else gets `extension`.
    const isOwn = first?.type?.is === 'named' && /(?:^|\\)SecurityConfig$/.test(first.type.name)
    tracer.call(make, [outside(isOwn ? 'SecurityConfig' : container)], module)
  }
}
