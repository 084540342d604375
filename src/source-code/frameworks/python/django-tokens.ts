/*
 * Describes what ready-made token views take and answer, starting from a table of field names.
 * `answerToken` picks the row, puts in the field that users are known by, and adds what the
 * program's own serializer takes. The answer is then the row's fields, unless an own `validate` or
 * a JWT payload handler can be traced instead. `tokenKnowledge` supplies the base result that such
 * a `validate` builds on.
 */
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  instanceOf,
  isTrue,
  type Located,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { string } from '../../types/basics'
import { askedIn, sentFor } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { methodNamed } from '../marks'
import type { Reading } from '../routes'
import { classNamed } from './django-authentication'
import { attribute, type View } from './django-classes'
import { settingNamed } from './django-settings'
import { admit } from './django-sign-in'

// Views of packages that hand out tokens, and take them back.

const texts = (names: string): JsonObject => ({
  type: 'object',
  ...(names && {
    properties: Object.fromEntries(names.split(' ').map((name) => [name, string])),
    required: names.split(' '),
  }),
})

/**
 * What they ask for, and what they give. `name` is what the program's users are known by, `refresh?` is only there where
 * each token is good for one time.
 */
const views: Record<string, [asked: string, given: string]> = {
  TokenObtainPairView: ['name password', 'access refresh'],
  TokenRefreshView: ['refresh', 'access refresh?'],
  TokenVerifyView: ['token', ''],
  TokenBlacklistView: ['refresh', ''],
  TokenObtainSlidingView: ['name password', 'token'],
  TokenRefreshSlidingView: ['token', 'token'],
  obtain_auth_token: ['username password', 'token'],
  ObtainAuthToken: ['username password', 'token'],
  obtain_jwt_token: ['name password', 'token'],
  refresh_jwt_token: ['token', 'token'],
  verify_jwt_token: ['token', 'token'],
}

/**
 * A name has to pass this before it goes to `answerToken`, which takes its row for granted. Only
 * own keys count, so `constructor` is no match.
 */
export const handsOutTokens = (name: string): boolean => Object.hasOwn(views, name)

const modelOfUsers = ({ tracer, route }: Reading): Value =>
  oneOf(tracer.call(outside('django.contrib.auth.get_user_model'), [], route.module))

/** `SIMPLE_JWT = {'TOKEN_OBTAIN_SERIALIZER': 'shop.tokens.Pair'}` */
function saidIn({ tracer, route }: Reading, settings: string, name: string): Value | undefined {
  const said = membersOf(settingNamed(tracer, settings)).get(name)
  return said && oneOf(classNamed(tracer, said, route.module))
}

/** What the program's own function makes of a token: `JWT_AUTH = {'JWT_RESPONSE_PAYLOAD_HANDLER': 'shop.tokens.answer'}` */
function answerOfOwn(reading: Reading): Value | undefined {
  const { tracer, route } = reading
  const own = saidIn(reading, 'JWT_AUTH', 'JWT_RESPONSE_PAYLOAD_HANDLER')
  const user = modelOfUsers(reading)
  const args = [shaped(string), user.is === 'type' ? instanceOf(user) : unknown]
  // Undefined means that no handler is set, and the row's fields are used. A handler that isn't a
  // function gives unknown, which still replaces them.
  return own && (own.is === 'function' ? tracer.call(own, args, route.module) : unknown)
}

/** `USERNAME_FIELD = 'email'` */
function nameOfUsers(reading: Reading): string {
  const { tracer } = reading
  const model = modelOfUsers(reading)
  return (model.is === 'type' && plainTextOf(attribute(tracer, model, 'USERNAME_FIELD'))) || 'username'
}

/** @param view the program's own, which changes how one of a package answers */
export function answerToken(reading: Reading, name: string, view?: View): void {
  const { contract, tracer } = reading
  const [asked, given] = views[name]!
  const isRenewed = isTrue(membersOf(settingNamed(tracer, 'SIMPLE_JWT')).get('ROTATE_REFRESH_TOKENS'))
  contract.isFollowed = true
  // Without a view of the program's own, the setting counts for `TokenObtainPairView` alone.
  const own = view
    ? attribute(tracer, view, 'serializer_class')
    : name === 'TokenObtainPairView' && saidIn(reading, 'SIMPLE_JWT', 'TOKEN_OBTAIN_SERIALIZER')
  // `name password` turns into `email password` where users go by `email`. The anchor leaves
  // `username password` as it is, and passing a function keeps a `$` in the name from being read
  // as a replacement pattern.
  const taken = texts(asked.replace(/^name\b/, () => nameOfUsers(reading)))
  const schemas = schemasOf(tracer)
  // `class LoginSerializer(AuthTokenSerializer): code = CharField(required=False)`
  const more = own && own.is === 'type' ? sentFor(schemas.resolved(schemas.ofValue(own))) : {}
  // The serializer's fields are laid over those of the row: on the same name its property wins,
  // and the set keeps that name from being required twice.
  contract.bodyAs('application/json').schema = {
    ...taken,
    properties: { ...recordOf(taken.properties), ...recordOf(more.properties) },
    required: [...new Set([...listOf(taken.required), ...askedIn(more)])],
  }
  // `access refresh?` becomes `access refresh` where tokens are rotated, and `access` otherwise.
  // An empty text gives a bare object without properties.
  const schema = texts(given.replace(/ (\w+)\?/, isRenewed ? ' $1' : ''))
  const written = own && own.is === 'type' && name.startsWith('Token') && writtenBy(tracer, own)
  const value = name.endsWith('_jwt_token') ? answerOfOwn(reading) : undefined
  contract.reply({ status: '200', ...(value ? { value } : { schema: written || schema }) })
  admit(reading, 'public', true)
}

/** `def validate(self, attrs): data = super().validate(attrs); data['name'] = self.user.name; return data` */
function writtenBy(tracer: Tracing, type: Located<'type'>): JsonObject | undefined {
  const method = methodNamed(tracer, type, 'validate')
  // Where no `validate` is found this is undefined, and the caller falls back to the row's fields.
  return method && schemasOf(tracer).ofValue(tracer.call(method, [], type.module))
}

/**
 * Ignores its arguments, so `super().validate(attrs)` gives both tokens although `writtenBy`
 * passes no `attrs`.
 */
const givesPair: Native = () =>
  object([
    ['access', shaped(string)],
    ['refresh', shaped(string)],
  ])

export const tokenKnowledge: Knowledge = {
  calls: methodsOf(['rest_framework_simplejwt.serializers.TokenObtainPairSerializer'], {
    validate: givesPair,
  }),
}
