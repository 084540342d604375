import type { FunctionCode } from '../../code'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { End, Thrown } from '../../sign-in/anonymous/ends'
import { errorOf } from '../../sign-in/anonymous/foreign'
import { endWith, responseWith } from '../../sign-in/anonymous/responses'
import {
  decided,
  isEmpty,
  isMissing,
  mayMiss,
  missing,
  native,
  objectOf,
  plain,
  something,
  type Thing,
  textIn,
  unknown,
} from '../../sign-in/anonymous/things'
import type { ForeignCall, Handed, Language, Way } from '../../sign-in/anonymous/way'
import { waysThrough } from '../../sign-in/anonymous/ways'
import { signInWithCookie } from '../../sign-in/sign-ins'
import { sourceOf } from '../handler-code'
import { methodOf } from '../marks'
import { type Known, laravelLanguage, laravelRequest, nobody, redirection } from './anonymous'
import type { Access } from './symfony-permissions'

// A request without credentials, as Symfony hands it to controllers, and what its security says to them and to voters.

const isForEverybody = /^(?:PUBLIC_ACCESS|IS_AUTHENTICATED_ANONYMOUSLY)$/
const isForUsers = /^(?:ROLE_|IS_(?:AUTHENTICATED|REMEMBERED|IMPERSONATOR))/

/**
 * Who gets what is protected by this: a role, or something that voters of the program decide about.
 * @param attribute undefined for one that can't be told
 */
export function accessFor(tracer: Tracing, attribute: string | undefined): Access {
  if (isForEverybody.test(attribute ?? '')) return 'everybody'
  if (isForUsers.test(attribute ?? '')) return 'signed in'
  const access = accessByVoters(tracer, attribute)
  // `PUBLIC_ACCESS_UNLESS_CLOSED`: what a setting can change is usually so.
  return access === 'some' && attribute?.startsWith('PUBLIC_ACCESS') ? 'everybody' : access
}

const votes = once((): Map<string | undefined, Access> => new Map())

function accessByVoters(tracer: Tracing, attribute: string | undefined): Access {
  const known = votes(tracer).get(attribute)
  if (known) return known
  // There before they are followed: one may ask for the same again.
  votes(tracer).set(attribute, 'unknown')
  const asked = attribute === undefined ? unknown : plain(attribute)
  const found = votersOf(tracer).flatMap((voter) => voter(asked))
  const access = found.length > 0 && found.every((one) => one === found[0]) ? found[0]! : 'unknown'
  votes(tracer).set(attribute, access)
  return access
}

/** What each class of voters says about an attribute; nothing where it has no opinion. */
const votersOf = once((tracer: Tracing): ((attribute: Thing) => Access[])[] =>
  tracer.program.paths.flatMap((path) => {
    const module = path.endsWith('Voter.php') ? tracer.program.module(path) : undefined
    return [...(module?.types.values() ?? [])].flatMap(({ code }) => {
      const follow = (name: string, attribute: Thing): Access | undefined => {
        const method = code.methods.find((one) => one.name === name)
        if (!method || method.body.length === 0) return undefined
        const ways = waysThrough(tracer, {
          language: symfonyLanguage([]),
          handOver: (way) => ({
            request: objectOf({}),
            args: () => [attribute, unknown, tokenOf(way)],
            answer: (given) => new End(way.decide(given) ? 'answered' : 'refused'),
          }),
          asked: { method: 'GET', path: '' },
          functions: [methodOf(method, code, module!)],
          hasHandler: true,
        })
        const ends = new Set(ways.map(({ how }) => how))
        if (ends.has('open')) return 'unknown'
        return ends.size > 1 ? 'some' : ends.has('answered') ? 'everybody' : 'signed in'
      }
      const vote = (attribute: Thing) =>
        follow('supports', attribute) === 'signed in' ? [] : (follow('voteOnAttribute', attribute) ?? [])
      return code.abstract ? [] : [(attribute: Thing) => [vote(attribute)].flat()]
    })
  }),
)

/** `$token->getUser()` */
const tokenOf = (way: Way): Thing =>
  objectOf({ getUser: native(() => userOf(way, [])), getRoleNames: native(() => unknown) }, () =>
    native(() => unknown),
  )

const knownOf = (by: readonly SignIn[]): Known => ({
  signIn: () => by[0] ?? signInWithCookie('PHPSESSID'),
  permitsGuests: () => false,
  isNamed: () => undefined,
})

/** What reads parameters gives for one that nobody has sent. */
const unsent: Record<string, Thing> = {
  'get has getEnum filter all': missing,
  getInt: { is: 'plain', value: 0, isMissed: true },
  getBoolean: decided(false),
  'getString getAlnum getAlpha getDigits': { is: 'plain', value: '', isMissed: true },
}

/** What a handler gets for `?User $user` with `#[CurrentUser]` is nobody. */
export function requestOf(way: Way, by: readonly SignIn[], handler: FunctionCode): Handed {
  const handed = laravelRequest(way, knownOf(by))
  // `$request->query->get('page')`
  if (way.incomplete)
    for (const place of ['query', 'request', 'files'] as const) {
      const reading = (none: Thing) =>
        native(([name]) => {
          const found = way.read(place === 'query' ? 'query' : 'body', textIn(name) ?? '')
          return isMissing(found) ? none : found
        })
      const readers = Object.entries(unsent).flatMap(([names, none]) =>
        names.split(' ').map((name) => [name, reading(none)]),
      )
      handed.request.members.set(place, objectOf(Object.fromEntries(readers)))
    }
  const isResponse = (given: Thing) => given.is === 'object' && given.members.has('status')
  const fillsPage = handler.marks.some(({ name }) => name === 'Template')
  return {
    ...handed,
    // A page that shows an error is no refusal: `return ['error' => $error, 'form' => $form]`
    answer: (given) => endWith(way, fillsPage && !isResponse(given) ? something : given),
    args: (to, next) => {
      const given = handed.args(to, next)
      to.code.parameters.forEach(({ marks }, at) => {
        if (marks.some(({ name }) => /(?:^|\\)CurrentUser$/.test(name))) given[at] = userOf(way, by)
      })
      return given
    },
  }
}

function userOf(way: Way, by: readonly SignIn[]): Thing {
  way.signIns.push(...by)
  const found = way.look('user', '')
  return isMissing(found) ? nobody : found
}

export function symfonyLanguage(by: readonly SignIn[]): Language {
  const { kept: _, named: __, ...php } = laravelLanguage(knownOf(by))
  return {
    ...php,
    call: (way, call) => calledIn(way, by, call) ?? php.call(way, call),
    // `$this->currentUser->isLoggedIn()`: programs without the framework's security keep who it is in the session.
    user: (tracer, lookers) =>
      lookers.some((one) => /->is(?:LoggedIn|Authenticated)\(\)/.test(sourceOf(tracer, one)))
        ? [by[0] ?? signInWithCookie('PHPSESSID')]
        : undefined,
  }
}

/** What controllers and the services of the framework do: `$this->getUser()`, `$this->denyAccessUnlessGranted('edit', $order)`. */
function calledIn(way: Way, by: readonly SignIn[], { path, args, self }: ForeignCall): Thing | undefined {
  const [first, second] = args
  const name = path.split(/[.\\]/).at(-1)
  switch (name) {
    case 'getUser':
    case 'getToken':
      // `$order->getUser()` is somebody else.
      return args.length === 0 && self?.is === 'started' ? userOf(way, by) : undefined
    case 'isGranted':
      return permission(way, by, first)
    // `$this->decisions->decide($token, ['ROLE_ADMIN'])`
    case 'decide':
      return second?.is === 'list' ? permission(way, by, second.items[0]) : undefined
    case 'denyAccessUnlessGranted': {
      const found = permission(way, by, first)
      if (way.truthOf(found) ?? way.choose()) return something
      way.miss()
      throw new Thrown(errorOf('AccessDeniedException', [plain(403)]))
    }
    case 'createAccessDeniedException':
      return errorOf('AccessDeniedException', [plain(403)])
    case 'createNotFoundException':
      return errorOf('NotFoundHttpException', [plain(404)])
    // `$this->json(['error' => 'Which?'], 403)`
    case 'json':
      return self?.is === 'started' || self?.is === 'object' ? responseWith(args[1], first) : undefined
    case 'redirectToRoute':
      return redirection(first)
    // `Request::createFromGlobals()->request->get('token')`, where the handler has found none
    case 'createFromGlobals': {
      const none = objectOf({}, () => native(() => missing))
      return way.incomplete ? objectOf({ request: none, query: none, '...': unknown }) : undefined
    }
    // Doctrine finds nothing without a key, and says so: `$orders->find($request->get('id'))`
    case 'find':
      if (!way.incomplete || args.length === 0 || !isMissing(args.at(-1))) return undefined
      way.miss()
      throw new Thrown(errorOf('MissingIdentifierField', [plain(500)]))
    case 'isCsrfTokenValid':
      return way.incomplete && args[1] && isEmpty(args[1]) ? decided(false) : undefined
    // Forms only read what was sent.
    case 'handleRequest':
      return something
    default:
      return undefined
  }
}

function permission(way: Way, by: readonly SignIn[], needed: Thing | undefined): Thing {
  if (way.incomplete) return plain(true)
  const access = accessFor(way.tracer, textIn(needed))
  if (access === 'everybody') return plain(true)
  userOf(way, by)
  return access === 'signed in' ? decided(false) : mayMiss
}
