import { hasBraces, namePattern } from '../../base/names-in-braces'
import { isPlainWord } from '../../base/plain-word'
import { isSecretValue, looksRandom } from '../../base/secret-name'
import { letsIn } from './credentials'
import { isOpen } from './open-value'
import { withoutPrivateKeys } from './private-keys'
import { asRedacted, asRemoved, type StandIn } from './stand-in'

const anyOf = (patterns: RegExp[]): string => patterns.map(({ source }) => source).join('|')

/** It begins like no word, wherever it stands. */
const passwordHash = /\$(?:2[abxy]?|[156y]|apr1|argon2\w{1,2}|scrypt|pbkdf2[\w-]*)\$[\w./+=,$-]{20,}/

/** Each begins where a word can, and has six signs or more. */
const secretWords = anyOf([
  /eyJ[\w-]{8,}\.[\w-]{4,}(?:\.[\w-]*)?/,
  /pbkdf2_\w+\$\d+\$[\w./+=$-]{20,}/,
  /(?:sk|rk|pk)_(?:live|test)_\w{8,}/,
  /(?:gh[pousr]|github_pat|dckr_pat)_\w{20,}/,
  /(?:dop_v1|hf|lin_api|npm|shp[a-z]{2}|whsec)_[A-Za-z\d+/]{30,}/,
  /(?:(?:sk|gl(?:pat|dt|rt)|GOCSPX|PMAK|xapp)-|hvs\.)[\w-]{20,}/,
  /xox[abeprs]-[\w-]{10,}/,
  /A(?:KIA|SIA)[A-Z\d]{16}\b/,
  /AIza[\w-]{30,}|ya29\.[\w-]{20,}/,
  /SG\.[\w-]{16,}\.[\w-]{16,}/,
  /(?:bot)?\d{6,}:[\w-]{30,}/,
  // What follows it in the address of a webhook is all that its callers prove.
  /(?<!-)(?=[\w-]*\d)(?=[\w-]*[a-z])[\w-]{20,}(?![\w-])(?<=\/\/[^\s"'<>]{0,200}hook[^\s"'<>]{0,200}\/[\w-]{20,200})/,
  // Links in mails prove the same way who follows them.
  /(?<=\/(?:invite|key|reset|secret|token|verify)\/)(?=[\w-]*\d)(?=[\w-]*[a-z])[\w-]{16,}(?![\w-])/,
  /(?<=\s(?:-u|--user)[ =]["']?[^\s:"']{1,80}:)(?=[^\s"']*\d)(?=[^\s"']*[a-z])[^\s"']{6,}/,
  // "My API key is …": signs in an order that no name has.
  /(?<=\b(?:[Pp]assword|[Ss]ecret|[Tt]oken|(?:API|api|[Aa]ccess|[Ss]ecret)[- ][Kk]ey)(?: is|:)? ["'`]?)(?=\w*[a-z])(?=\w*[A-Z]|(?:[a-z]*\d+(?!\d)){3})(?=(?:[A-Za-z_]*\d+(?!\d)){2})[\w+=-]{12,}/,
  /(?<=\b[Bb]asic )(?=[\w+/]*(?:[\d=]|[a-z][A-Z]))[\w+/=-]{12,}/,
  /(?<=\b[Bb]earer )(?!auth|your|YOUR|access|ACCESS|error=|realm=)(?=[\w.~+/-]*(?:[\d=]|[a-z][A-Z]|[a-z]{16}))[\w.~+/=-]{12,}/,
])

/**
 * Secrets that give themselves away: signed tokens, hashes of passwords, and the keys and bot addresses
 * of large services. But "Basic authentication" and "Bearer YOUR_TOKEN" are words. A document has millions of places
 * to look at: most are ruled out before they are held against each form.
 */
export const secretFormats = new RegExp(
  `${passwordHash.source}|(?<!\\w)(?=[^\\s"']{6})(?:${secretWords})`,
  'g',
)

/** A text for people, without the secrets that can be told from other words. */
export const publicText = (text: string, standIn: StandIn = asRedacted): string =>
  withoutPrivateKeys(text, standIn)
    .replace(secretFormats, (secret) => standIn(secret))
    .replace(
      /:\/\/(?<=\b[a-z][a-z\d+.-]{1,20}:\/\/)([^\s/?#@"'<>:]*:[^\s/?#@"'<>]+)@/gi,
      (all, user: string) => (isOpen(user) ? all : '://'),
    )

/** What nobody could have meant as a word. */
const isMadeUp = (value: unknown): boolean =>
  typeof value === 'string' && /\d/.test(value) && /[a-z]/i.test(value) && !isPlainWord(value)

/** Whatever people wrote, code in it too: under a secret name, what neither a word nor a call can be. */
export const publicProse = (text: string, standIn?: StandIn): string =>
  publicUrl(
    publicText(text, standIn),
    (name, value) => isMadeUp(value) && letsIn(name, value),
    standIn,
  ).replace(
    /(?<![\w.-])([\w.-]{1,80})(["'`]?\s{0,3}[=:]\s{0,3}["'`]?(?:[a-z]+ )?)([\w+/=~.%-]{6,})(\(?)/gi,
    (all, name: string, sign: string, value: string, call: string) =>
      !call && isMadeUp(value) && (looksRandom(value) || sign === '=') && isSecretValue(name, value)
        ? `${name}${sign}${standIn ? standIn(value, name) : asRemoved(name, value)}`
        : all,
  )

/** Name, sign and value, and whether a word follows. */
const pairs = new RegExp(
  String.raw`(?<![\w.-])([\w.-]{1,80})(\s{0,9}[=:]\s{0,9})` +
    String.raw`("[^"\n]*"|'[^'\n]*'|(?:(?:Basic|Bearer)\s)?(?:${namePattern}|[^\s"'&<>,;])+)(?=([ \t]+\w)?)`,
  'gi',
)

/** An example that is no JSON: elements and attributes of XML, pairs of name and value. */
export const publicMarkup = (text: string, standIn?: StandIn): string =>
  publicText(
    publicElements(text, standIn).replace(
      pairs,
      (all, name: string, sign: string, value: string, more: string | undefined) => {
        // "Password: must have 8 characters"
        const isProse = more && sign.includes(':') && /^[a-z]+$/.test(value)
        const quote = /^["']/.exec(value)?.[0] ?? ''
        const secret = quote ? value.slice(1, -1) : value
        return isSecretValue(name, value) && !isProse && !hasBraces(value)
          ? `${name}${sign}${quote}${standIn ? standIn(secret, name) : asRemoved(name, secret)}${quote}`
          : all
      },
    ),
    standIn,
  )

/** The elements of XML whose names tell that they hold a secret. */
export const publicElements = (text: string, standIn: StandIn = asRedacted): string =>
  text.replace(
    /(<([\w:.-]{1,80})(?![\w:.-])[^<>]*>(?:<!\[CDATA\[)?)([^<>]+?)(?=(?:\]\]>)?<\/\2>)/g,
    (all, tag: string, name: string, value: string) =>
      isSecretValue(name, value) && !isOpen(value) ? tag + standIn(value, name) : all,
  )

/** Any text: the parameters of the addresses in it. */
export const publicUrl = (text: string, isSecret = letsIn, standIn: StandIn = asRedacted): string =>
  text.replace(
    /([?&])([^=?&#\s]{1,200})=([^&#\s"'`<>\\]+)/g,
    (all, sign: string, name: string, value: string) =>
      isSecret(name, value) && !isOpen(value) ? `${sign}${name}=${standIn(value, name)}` : all,
  )
