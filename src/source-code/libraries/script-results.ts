/*
 * Says what calls give back when that follows from the function's name, mostly as a value with
 * just a schema, such as a text, a number or a date. `ofText` goes further and works out the real
 * text where all is known. Functions that may take a callback also call it, with `null` as the
 * error, so that the code inside is followed as well as code that uses the returned value.
 */
import type { JsonObject } from '../../base/record'
import { type Knowledge, methodsOf, type Native } from '../program/natives'
import {
  constant,
  list,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
  wholesIn,
} from '../program/values'
import { binary, boolean, each, format, integer, number, string } from '../types/basics'

// What functions give back, whatever they are given: those that any text, date or list of a script has, and those of
// packages that most programs use.

const ofTexts =
  'toString trim trimStart trimEnd toLowerCase toUpperCase padStart padEnd substring substr charAt replaceAll'.split(
    ' ',
  )

/** Of a text that is known, so is what becomes of it. */
const ofText =
  (name: string): Native =>
  ({ self, args }) => {
    const whole = plainTextOf(self)
    // Without a plain text, a value that `textOf` still has an answer for is kept as it is;
    // otherwise all that is left is that it is a string.
    if (whole === undefined) return textOf(self) === undefined ? shaped(string) : self
    // Constants, such as the numbers of `substring(1, 3)`, give their own value, others their
    // text. One that cannot be told makes the result unknown, since the change cannot be carried
    // out.
    const given = args.map((one) => (one.is === 'constant' ? one.value : plainTextOf(one)))
    // This is the real string method, so `name` must be one that returns a string, as those in
    // `ofTexts` do: `pets` with `substring(1, 3)` gives `et`.
    const change = whole[name as 'trim'] as (...args: unknown[]) => string
    return given.includes(undefined) ? unknown : text(change.apply(whole, given))
  }

const gives =
  (schema: JsonObject): Native =>
  () =>
    shaped(schema)

const methods: Record<string, Native> = {
  ...Object.fromEntries(ofTexts.map((name) => [name, ofText(name)])),
  ...each(
    'toISOString toFixed toLocaleString toLocaleDateString toLocaleTimeString toDateString toUTCString toHexString toFormat toISO digest',
    gives(string),
  ),
  ...each(
    'getTime indexOf lastIndexOf charCodeAt getFullYear getMonth getDate getHours unix',
    gives(integer),
  ),
  ...each('toDate toJSDate', gives(format('date-time'))),
  ...each('includes startsWith endsWith isBefore isAfter isSame', gives(boolean)),
  // `db.transaction(save).immediate(note)`, with better-sqlite3
  ...each('deferred immediate exclusive', (({ tracer, self, args, module }) => {
    // Other objects may have methods of these names, too, so anything but a function gets
    // `undefined`.
    const one = oneOf(self)
    return one.is === 'function' ? tracer.call(one, args, module) : undefined
  }) as Native),
  split: ({ self }) => (textOf(self) === undefined ? list([shaped(string)], true) : unknown),
}

/** A part of a text is one, and so is a part of a list. */
const partOf: Native = ({ self, module }) => {
  const one = oneOf(self)
  // Writing the type as a text lets a missing type, or a list such as `['string', 'null']`, fail
  // the test.
  const isPlain = one.is === 'shaped' && /^(?:string|array)$/.test(`${one.schema.type}`)
  if (module.language !== 'javascript' || !isPlain) return undefined
  // A part of a list has the same kind of items, so the value stays. A part of a text need not
  // keep its format or length, so it gets a bare string schema.
  return one.schema.type === 'array' ? one : shaped(string)
}

const texts = [
  'jsonwebtoken.sign jsonwebtoken.default.sign jwt-simple.encode @nestjs/jwt.JwtService.sign @nestjs/jwt.JwtService.signAsync',
  ...['bcrypt', 'bcryptjs', '@node-rs/bcrypt'].map(
    (name) => `${name}.hash ${name}.hashSync ${name}.default.hash ${name}.default.hashSync`,
  ),
  'argon2.hash argon2.default.hash @node-rs/argon2.hash',
  'nanoid nanoid.nanoid nanoid.customAlphabet()() shortid.generate ulid.ulid cuid @paralleldrive/cuid2.createId uuid.v1 uuid.v7 uid.uid',
  'date-fns.format date-fns/format.format date-fns.formatISO date-fns.formatDistance date-fns.formatDistanceToNow dayjs().format moment().format moment.utc().format',
  'slugify slugify.default marked marked.parse marked.marked he.encode he.decode sanitize-html isomorphic-dompurify.sanitize',
  'encodeURIComponent encodeURI decodeURIComponent decodeURI btoa atob querystring.stringify qs.stringify',
  'qrcode.toDataURL qrcode.default.toDataURL otplib.authenticator.generateSecret otplib.authenticator.keyuri otplib.authenticator.generate',
  '@aws-sdk/s3-request-presigner.getSignedUrl mime-types.lookup mime.getType',
].join(' ')

/** `jwt.sign(user, secret, (error, token) => …)`, or a value of its own */
const handing =
  (schema: JsonObject): Native =>
  ({ tracer, args, module }) => {
    const last = oneOf(args.at(-1))
    if (last.is === 'function') tracer.call(last, [constant(null), shaped(schema)], module)
    return shaped(schema)
  }

/** `fs.readFile(path, 'utf8')`, perhaps with a function that gets what is in it */
const content: Native = ({ tracer, args: [, ...rest], module }) => {
  const last = oneOf(rest.at(-1))
  // An options object counts as a wish for text, whether or not it names an encoding. With only a
  // path, or a path and a callback, Node gives bytes, which stay unknown here.
  const isText = rest.some((one) => /^(?:text|object)$/.test(oneOf(one).is))
  const found: Value = isText ? shaped(string) : unknown
  if (last.is === 'function') tracer.call(last, [constant(null), found], module)
  return found
}

/** `axios.get<Movie>(address)` */
const asked: Native = ({ tracer, types: [typed], args }) => {
  // The contract's own `header` object is spared from the mark below, and `||=` leaves a mark that
  // is already set.
  const { header } = tracer.contract
  // `axios.post(address, request.body)`: another server says what it wants.
  for (const whole of args.flatMap((one) => wholesIn(one))) whole.isPassedOn ||= whole !== header
  // With a type argument, `data` and `status` are what is known of the answer. Without one, the
  // call keeps its arguments under the one path `axios.get()`, whichever method was called.
  return typed
    ? object([
        ['data', tracer.instance(typed)],
        ['status', shaped(integer)],
      ])
    : outside('axios.get()', { args })
}
const clients = ['axios', 'axios.default', 'axios.create()', 'axios.default.create()', 'axios.AxiosInstance']

const disks = ['fs', 'fs/promises', 'fs.promises', 'fs-extra'].flatMap((name) => [name, `node:${name}`])

export const resultLibrary: Knowledge = {
  calls: {
    ...methodsOf(['any'], methods),
    'shaped.slice': partOf,
    // `Number(tag.split(';')[1])`: that a part is a number says nothing of the whole.
    'input.split': ({ self, module }) => {
      const one = oneOf(self)
      if (module.language !== 'javascript' || one.is !== 'input') return undefined
      // The input itself becomes a text here, while the parts are new values without a tie to it.
      one.input.becomes(string)
      return list([shaped(string)], true)
    },
    ...each(texts, handing(string)),
    ...each(
      'bcrypt.compare bcrypt.compareSync bcryptjs.compare bcryptjs.compareSync argon2.verify',
      handing(boolean),
    ),
    ...each('Math.abs Math.sqrt Math.pow Math.sign Math.log Math.log10', () => shaped(number)),
    ...each('crypto.randomInt node:crypto.randomInt', () => shaped(integer)),
    ...each('Date.UTC Date.parse', () => shaped(integer)),
    ...each('date-fns.addDays date-fns.subDays date-fns.parseISO date-fns.startOfDay date-fns.endOfDay', () =>
      shaped(format('date-time')),
    ),
    // It only listens to the request.
    ...each('cls-hooked.createNamespace().bindEmitter cls-hooked.getNamespace().bindEmitter', () => unknown),
    ...methodsOf(clients, each('get post put patch delete request', asked)),
    // What is streamed may be any bytes.
    ...each('ReadableStream node:stream.Readable.toWeb stream.Readable.toWeb', gives(binary)),
    'next-auth/jwt.encode': gives(string),
    ...methodsOf(disks, each('readFile readFileSync', content)),
  },
}
