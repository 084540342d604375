import type { Tracing } from '../../program/natives'
import { itemsOf, type Module, membersOf, type Value } from '../../program/values'
import { classNamed } from './django-authentication'
import { attribute, foreignBases, methodNamed, nameOf } from './django-classes'
import { settingsOf } from './django-settings'
import { isOfFramework } from './django-sign-in'

/** Those that write what a view gives as it stands. */
const plainRenderer = /^(?:rest_framework\.renderers|drf_\w*json\w*)\./

/** Whether the first renderer wraps what a view gives, or names its fields otherwise, as JSON:API does. */
export function rendersAnew(tracer: Tracing, view: Value, module: Module): boolean {
  const type = view.is === 'type' ? view : undefined
  if (!isOfFramework(tracer, view.is === 'function' ? view.code : undefined, type)) return false
  const said =
    (type && attribute(tracer, type, 'renderer_classes')) ??
    membersOf(settingsOf(tracer)).get('DEFAULT_RENDERER_CLASSES')
  const [first] = itemsOf(said)
  const renderer = first && classNamed(tracer, first, module)
  if (renderer?.is === 'type')
    return (
      methodNamed(tracer, renderer, 'render') !== undefined ||
      foreignBases(tracer, renderer).some((name) => !plainRenderer.test(name))
    )
  const name = renderer ? nameOf(renderer) : ''
  return name !== '' && !plainRenderer.test(name)
}
