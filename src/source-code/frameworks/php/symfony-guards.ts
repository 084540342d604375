import type { FunctionCode, Mark, Statement } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Located } from '../../program/values'
import { Thrown } from '../../sign-in/anonymous/ends'
import { errorOf } from '../../sign-in/anonymous/foreign'
import { judgeHandler } from '../../sign-in/anonymous/judge'
import { endWith, responseWith } from '../../sign-in/anonymous/responses'
import {
  decided,
  isEmpty,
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
import { type Chain, handlers, waysThrough } from '../../sign-in/anonymous/ways'
import { marksRefuse } from '../../sign-in/refusing'
import { signInWithCookie } from '../../sign-in/sign-ins'
import { sourceOf } from '../handler-code'
import type { Reading } from '../routes'
import { type Known, laravelLanguage, laravelRequest, redirection } from './anonymous'
import { type Access, accessAt, accessFor, signInAt } from './symfony-access'

// Who may call a handler: first the settings say it, then what stands above it, and last its own code.

/**
 * @param marks those that ask for a permission, and all others
 * @param name what the program calls the route
 */
export function noteGuards(
  reading: Reading,
  marks: { asking: readonly Mark[]; others: readonly Mark[] },
  handler: Located<'function'>,
  name: string | undefined,
): void {
  const { contract, tracer, path } = reading
  noteSettings(reading, name)
  const by = signInAt(tracer, path)
  for (const { args } of marks.asking)
    contract.guards.push(guardFor(accessOf(tracer, JSON.stringify(args)), by))
  if (wantsUser(handler.code)) contract.guards.push(guardFor('signed in', by))
  if (marksRefuse(tracer, marks.others, handler.scope.module)) contract.guards.push({ does: 'unknown' })
  const language = languageOf(by)
  const chain: Chain = {
    language,
    handOver: (way) => requestOf(way, by, handler.code),
    asked: { method: contract.method, path: '' },
    functions: [handler],
    hasHandler: true,
  }
  handlers.set(contract, chain)
  if (contract.guards.some(({ does }) => does === 'asks')) return
  contract.guards.push(judgeHandler(tracer, language, waysThrough(tracer, chain)))
}

/** What the settings say of an address. */
export function noteSettings({ contract, tracer, path }: Reading, name: string | undefined): void {
  const access = accessAt(tracer, contract.method, path, name)
  if (access) contract.guards.push(guardFor(access, signInAt(tracer, path)))
}

const asked = { 'signed in': 'asks', some: 'asks some', everybody: 'passes', unknown: 'unknown' } as const

const guardFor = (access: Access, by: SignIn | undefined): Guard => ({
  does: asked[access],
  ...(by && access !== 'everybody' && { by }),
})

/** `#[CurrentUser] User $user` */
const wantsUser = ({ parameters }: FunctionCode): boolean =>
  parameters.some(
    ({ marks, type, value }) =>
      type?.is === 'named' && !value && marks.some(({ name }) => /(?:^|\\)CurrentUser$/.test(name)),
  )

/** Who may do what needs this; classes of the program's own may decide about it. */
function accessOf(tracer: Tracing, needed: string): Access {
  const said = accessFor(needed)
  if (said !== 'some' || /\bor\b|\|\|/.test(needed)) return said
  const words = Array.from(needed.matchAll(/"(?:value|name)":"(\w+)"/g), ([, word]) => word!)
  const all = votersOf(tracer)
  const named = all.filter(({ source }) =>
    words.some((word) => new RegExp(`['"]${word}['"]|\\b${word}\\b\\s*=`).test(source)),
  )
  const voters = named.length > 0 ? named : all
  if (voters.length === 0) return 'unknown'
  return voters.every(({ refusesGuests }) => refusesGuests) ? 'signed in' : 'some'
}

interface Voter {
  source: string
  /** Whatever it is asked, nobody is permitted anything who has not signed in. */
  refusesGuests: boolean
}

const votersOf = once(({ program }: Tracing): Voter[] =>
  program.paths.flatMap((path) => {
    const module = path.endsWith('Voter.php') ? program.module(path) : undefined
    return [...(module?.types.values() ?? [])].flatMap(({ code }) => {
      const vote = code.methods.find(({ name }) => name === 'voteOnAttribute')
      const source = program.excerpt(path, code.line, code.lastLine)
      return vote ? [{ source, refusesGuests: vote.body.some(refusesGuest) }] : []
    })
  }),
)

/** `if (!$user instanceof User) return false;` */
function refusesGuest(one: Statement): boolean {
  const [way] = one.is === 'ways' ? one.ways : []
  const [first] = way?.body ?? []
  const isNo = first?.is === 'return' && first.value?.is === 'constant' && first.value.value === false
  return isNo && /"name":"\w*user"/i.test(JSON.stringify(way?.when))
}

// ---- Following a handler

const knownOf = (by: SignIn | undefined): Known => ({
  signIn: () => by ?? signInWithCookie('PHPSESSID'),
  permitsGuests: () => false,
  above: () => ({ does: 'unknown' }),
  isNamed: () => undefined,
})

/** What a handler gets for `?User $user` with `#[CurrentUser]` is nobody. */
function requestOf(way: Way, by: SignIn | undefined, handler: FunctionCode): Handed {
  const handed = laravelRequest(way, knownOf(by))
  // `$request->query->get('page')`
  if (way.incomplete)
    for (const place of ['query', 'request'] as const) {
      const read = native(([name]) => way.read(place === 'query' ? 'query' : 'body', textIn(name) ?? ''))
      handed.request.members.set(
        place,
        objectOf(
          Object.fromEntries(
            'get has getInt getString getAlnum getAlpha getDigits getBoolean getEnum filter all'
              .split(' ')
              .map((name) => [name, read]),
          ),
        ),
      )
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

function userOf(way: Way, by: SignIn | undefined): Thing {
  if (by) way.signIns.push(by)
  return way.look('user', '')
}

function languageOf(by: SignIn | undefined): Language {
  const { kept: _, named: __, ...php } = laravelLanguage(knownOf(by))
  return {
    ...php,
    call: (way, call) => calledIn(way, by, call) ?? php.call(way, call),
    // `$this->currentUser->isLoggedIn()`: programs without the framework's security keep who it is in the session.
    user: (tracer, lookers) =>
      lookers.some((one) => /->is(?:LoggedIn|Authenticated)\(\)/.test(sourceOf(tracer, one)))
        ? [by ?? signInWithCookie('PHPSESSID')]
        : undefined,
  }
}

/** What controllers and the services of the framework do: `$this->getUser()`, `$this->denyAccessUnlessGranted('edit', $order)`. */
function calledIn(way: Way, by: SignIn | undefined, { path, args, self }: ForeignCall): Thing | undefined {
  const [first] = args
  const name = path.split(/[.\\]/).at(-1)
  switch (name) {
    case 'getUser':
    case 'getToken':
      // `$order->getUser()` is somebody else.
      return args.length === 0 && self?.is === 'started' ? userOf(way, by) : undefined
    case 'isGranted':
      return permission(way, by, first)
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
    case 'isCsrfTokenValid':
      return way.incomplete && args[1] && isEmpty(args[1]) ? decided(false) : undefined
    // Forms only read what was sent.
    case 'handleRequest':
      return something
    default:
      return undefined
  }
}

function permission(way: Way, by: SignIn | undefined, needed: Thing | undefined): Thing {
  if (way.incomplete) return plain(true)
  const access = accessOf(way.tracer, JSON.stringify([{ value: textIn(needed) }]))
  if (access === 'everybody') return plain(true)
  userOf(way, by)
  return access === 'signed in' ? decided(false) : mayMiss
}
