/*
 * Corrects the successful replies of a view by the renderers that write them. The renderers come
 * from the view itself or, for views of the REST framework, from the settings. If all of them make
 * pages, the replies become HTML texts; otherwise the first one decides whether the form of the
 * answer is still known. It changes the replies in place, so they have to be in the contract
 * before.
 */
import type { Tracing } from '../../program/natives'
import { itemsOf, type Module, membersOf, plainTextOf, type Value } from '../../program/values'
import { string } from '../../types/basics'
import { methodNamed } from '../marks'
import type { Reading } from '../routes'
import { classNamed } from './django-authentication'
import { attribute, foreignBases, nameOf } from './django-classes'
import { settingsOf } from './django-settings'
import { isOfFramework } from './django-sign-in'

/** Those that write what a view gives as it stands. */
const plainRenderer = /^(?:rest_framework\.renderers|drf_\w*json\w*|i18nfield)\./
/**
 * Only the end of a name counts, so `TemplateHTMLRenderer` and a package's own variants match as
 * well.
 */
const ofPages = /(?:HTML|BrowsableAPI|HTMLForm|Admin)Renderer$/

/** What a view answers with is written by its renderer, which may make a page of it, or name its fields otherwise. */
export function renderAnswers({ tracer, contract }: Reading, view: Value, module: Module): void {
  // Errors and replies without a body type are left alone.
  const sent = contract.replies.filter((one) => one.status.startsWith('2') && one.mediaType)
  if (sent.length === 0) return
  const renderers = renderersOf(tracer, view, module)
  // With JSON beside the browsable page, not every renderer makes a page, so the JSON reply stays.
  if (renderers.length > 0 && renderers.every((one) => makesPage(tracer, one))) {
    for (const reply of sent) {
      // What was read as the body is dropped, or it would stand beside the schema of the page.
      delete reply.value
      delete reply.typed
      Object.assign(reply, { schema: string, mediaType: 'text/html' })
    }
  } else if (renderers[0] && writesAnew(tracer, renderers[0])) contract.gaps.add('response-schema-unknown')
}

function renderersOf(tracer: Tracing, view: Value, module: Module): Value[] {
  const type = view.is === 'type' ? view : undefined
  const own = type && attribute(tracer, type, 'renderer_classes')
  // A view's own list, even an empty one, keeps the settings from being asked.
  const isUsual = !own && isOfFramework(tracer, view.is === 'function' ? view.code : undefined, type)
  const usual = isUsual ? membersOf(settingsOf(tracer)).get('DEFAULT_RENDERER_CLASSES') : undefined
  return itemsOf(own ?? usual).map((one) => classNamed(tracer, one, module))
}

/** `class PageRenderer(BrowsableAPIRenderer)`, or one that says `media_type = 'text/html'` */
const makesPage = (tracer: Tracing, renderer: Value): boolean =>
  renderer.is === 'type'
    ? foreignBases(tracer, renderer).some((name) => ofPages.test(name)) ||
      plainTextOf(attribute(tracer, renderer, 'media_type')) === 'text/html'
    : ofPages.test(nameOf(renderer))

/**
 * A class of the program counts if it has a `render` of its own or builds on a renderer outside
 * the plain ones. One without a name gives no reason for a gap.
 */
function writesAnew(tracer: Tracing, renderer: Value): boolean {
  if (renderer.is === 'type')
    return (
      methodNamed(tracer, renderer, 'render') !== undefined ||
      foreignBases(tracer, renderer).some((name) => !plainRenderer.test(name))
    )
  const name = nameOf(renderer)
  return name !== '' && !plainRenderer.test(name)
}
