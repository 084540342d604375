/*
 * Learns what type a part of a request has from the package functions it is given to:
 * `validator.isEmail` takes a text, `Math.floor` a number. `called` gets the path of the function
 * as `data`, compares it with the patterns and notes what it finds on the input itself. It returns
 * undefined in every case, so it says nothing of what the call gives.
 */
import type { Knowledge, Native } from '../program/natives'
import { allOf, oneOf, text, type Value } from '../program/values'
import { number } from '../types/basics'

// What functions of packages are given says what came with the request, where the code says nothing else of it.

const sentIn = (value: Value | undefined) =>
  allOf(value).flatMap((one) =>
    one.is === 'input' && (one.input.isPart || one.input.holder) ? [one.input] : [],
  )

/**
 * Goes through each input among the value's alternatives, but only those that are marked as a part
 * or have a holder.
 */
const isText = (value: Value | undefined): void => {
  for (const input of sentIn(value)) input.resembles(text(''))
}
const isNumber = (value: Value | undefined): void => {
  for (const input of sentIn(value)) input.becomes(number)
}

/** The first argument of these is a text. */
const takesText = new RegExp(
  [
    /^validator(?:\.default)?\.(?:is(?!(?:Boolean|Numeric|Int|Float|Decimal)\b)|escape|unescape|trim|normalize|to|blacklist|whitelist|strip|matches|contains|equals)/,
    /^(?:(?:node:)?(?:fs|path|url|querystring|dns)(?:\/promises|\.promises|\.posix)?|fs-extra)\.\w+$/,
    /^(?:axios(?:\.default|\.create\(\))?\.(?:get|post|put|patch|delete|head)|fetch|node-fetch(?:\.default)?|got(?:\.\w+)?)$/,
    /^pattern\.(?:test|exec)$/,
    /^(?:URL|encodeURI(?:Component)?|decodeURI(?:Component)?|btoa|atob|Buffer\.from)$/,
    /^(?:dayjs|moment|luxon\.DateTime\.fromISO|date-fns\.parse(?:ISO|JSON)?)$/,
    /^(?:jsonwebtoken|jose|jwt-decode|jwt-simple)(?:\.default)?\.(?:verify|decode|jwtVerify|decodeJwt)$/,
    /^(?:bcrypt(?:js)?|argon2|@node-rs\/(?:bcrypt|argon2))(?:\.default)?\.(?:hash|verify|compare)\w*$/,
    /^(?:slugify|sanitize-html|marked|he|xss|dompurify|isomorphic-dompurify|mailchecker|email-validator|cron|cron-parser|node-cron|semver|uuid|mime)\b/,
    /(?:^|\.)(?:ObjectId|ObjectID|isValidObjectId|createHash\(\)\.update|createHmac\(\)\.update)$/,
  ]
    .map(({ source }) => source)
    .join('|'),
)

/**
 * `compare(password, hash)` takes two texts, while the second argument of `hash` can be a number
 * of rounds, so `hash` isn't among these.
 */
const takesSecondText =
  /^(?:bcrypt(?:js)?|argon2|@node-rs\/(?:bcrypt|argon2))(?:\.default)?\.(?:verify|compare)\w*$/

/** Parts of a mail, or of a text message */
const takesMail = /\.(?:sendMail|sendEmail|messages\.create)$/

const called: Native = ({ data, args }) => {
  const path = String(data)
  const mail = takesMail.test(path) ? oneOf(args[0]) : undefined
  // Calls that got nothing from the request end here. A mail goes on regardless, since its inputs
  // sit in the members of an object.
  if (!mail && !args.some((one) => sentIn(one).length > 0)) return undefined
  // The checks don't exclude each other: `bcrypt.compare` matches both patterns for texts, so both
  // arguments are marked.
  if (takesText.test(path)) isText(args[0])
  if (takesSecondText.test(path)) isText(args[1])
  if (/^(?:Number\.is\w+|isNaN|isFinite|Math\.\w+)$/.test(path)) for (const one of args) isNumber(one)
  // Only members that hold text or addresses are marked; others, such as `attachments`, are left
  // alone.
  if (mail?.is === 'object')
    for (const [name, value] of mail.members)
      if (/^(?:to|cc|bcc|from|replyTo|subject|text|html|body)$/.test(name)) isText(value)
  return undefined
}

export const argumentLibrary: Knowledge = { calls: { 'package.called': called } }
