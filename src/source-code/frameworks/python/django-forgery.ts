import type { Tracing } from '../../program/natives'
import { allOf, isTrue, itemsOf, plainTextOf, texts, type Value } from '../../program/values'
import { methodNamed } from '../marks'
import type { Reading } from '../routes'
import { marksAbove, nameOf } from './django-classes'
import { settingNamed } from './django-settings'

// What changes something for somebody with a session is refused without the token of the page that asks for it.

const spares = /\bcsrf_exempt\b/

/** Forms may send it as a field; the header does for all. It has to be that of a cookie. */
export function wantPageToken({ contract, tracer }: Reading, isNeeded: boolean): void {
  if (/^(?:GET|HEAD|OPTIONS)$/.test(contract.method)) return
  const said = plainTextOf(settingNamed(tracer, 'CSRF_HEADER_NAME'))
  const header = said?.replace(/^HTTP_/, '').replaceAll('_', '-') ?? 'X-CSRFToken'
  const isOfSession = isTrue(settingNamed(tracer, 'CSRF_USE_SESSIONS'))
  const cookie = plainTextOf(settingNamed(tracer, 'CSRF_COOKIE_NAME')) ?? 'csrftoken'
  for (const one of [contract.header.get(header), ...(isOfSession ? [] : [contract.cookie.get(cookie)])])
    Object.assign(one, { schema: texts, required: isNeeded })
}

const isChecked = (tracer: Tracing): boolean =>
  allOf(settingNamed(tracer, 'MIDDLEWARE'))
    .flatMap(itemsOf)
    .some((one) => /Csrf\w*Middleware$/.test(plainTextOf(one) ?? ''))

/**
 * Middleware looks for it before all views but those that are spared, as all of the REST framework are.
 * @param around what stands around the view where it gets its address
 */
export function noteForgery(reading: Reading, view: Value, around: readonly string[]): void {
  const { tracer } = reading
  if (!isChecked(tracer) || around.some((name) => spares.test(name))) return
  const first = view.is === 'type' ? methodNamed(tracer, view, 'dispatch') : undefined
  const marks = [
    ...(view.is === 'function' ? view.code.marks : view.is === 'type' ? marksAbove(tracer, view) : []),
    ...(first?.code.marks ?? []),
  ]
  if (marks.some(({ name, args }) => spares.test(`${name} ${JSON.stringify(args)}`))) return
  wantPageToken(reading, true)
}

/** `class OpenSession(SessionAuthentication): def enforce_csrf(self, request): return` */
export const checksPageToken = (tracer: Tracing, way: Value): boolean =>
  /Session/.test(nameOf(way)) && !(way.is === 'type' && methodNamed(tracer, way, 'enforce_csrf'))
