/*
 * Turns the Express request and response into what Fastify hooks and handlers get. It replaces how
 * the request reads names, to show the whole address and the route's own config, and adds
 * `jwtVerify` and the error methods of the reply. `returning` then lets a hook that ends without
 * an answer pass the request on.
 */
import type { SignIn } from '../../../program/contract'
import { isKnown, membersOf, type Value } from '../../../program/values'
import { End, Thrown } from '../../../sign-in/anonymous/ends'
import { noToken } from '../../../sign-in/anonymous/foreign'
import { native, objectOf, started, unknown } from '../../../sign-in/anonymous/things'
import type { Asked, Handed, HandsOver, Way } from '../../../sign-in/anonymous/way'
import { signInBy } from '../../../sign-in/sign-ins'
import { errorNames, statusNamed } from '../../status'
import { requestOf, responseOf, returning } from './express-request'

// An anonymous request as Fastify passes it: hooks and handlers get the request and the reply.

/** @param config what the route says of itself: `{ config: { isPublic: true } }` */
export const fastifyRequest =
  (config: Value | undefined, ways: readonly SignIn[] = [signInBy('bearerAuth')]): HandsOver =>
  (way: Way, asked: Asked): Handed => {
    const request = requestOf(way, asked)
    // Kept before `reads` is replaced below; the new reader hands other names on to it and would
    // otherwise call itself without end.
    const reads = request.reads!
    const said = objectOf(config ? { config: started(config, true) } : { config: objectOf({}) })
    request.reads = (name) => {
      // Wherever a plugin stands, its hooks see the address as a whole.
      if (name === 'url') return reads('originalUrl')
      if (name !== 'routeOptions' && name !== 'context') return reads(name)
      way.seeRoute()
      // One config value that can't be read is enough to mark the route as unread, and the mark
      // stays.
      way.isRouteUnread ||= [...membersOf(config).values()].some(
        (one) => !isKnown(one) || one.is === 'outside',
      )
      return said
    }
    request.members.set(
      'jwtVerify',
      native(([options = unknown]) => {
        // `request.jwtVerify({ onlyCookie: true })`
        const isByCookie = options.is === 'object' && way.truthOf(way.member(options, 'onlyCookie')) === true
        const cookies = ways.filter(({ name }) => name === 'cookieAuth')
        // Only cookie sign-ins are noted if the call insists on cookies and there are any; with
        // just `bearerAuth` in `ways`, that one is noted all the same. This must come before the
        // throw.
        way.signIns.push(...(isByCookie && cookies.length > 0 ? cookies : ways))
        way.miss()
        throw new Thrown(noToken)
      }),
    )
    const reply = responseOf(way)
    // `@fastify/sensible`
    for (const [name, status] of [
      ...errorNames.map((one) => [one, statusNamed(one)]),
      ['callNotFound', '404'],
    ])
      reply.members.set(
        name!,
        native(() => {
          // `reply.unauthorized()` ends the request by itself, with no `send` after it.
          throw new End('refused', status)
        }),
      )
    return returning(way, { request, args: (_, next) => [request, reply, next] })
  }
