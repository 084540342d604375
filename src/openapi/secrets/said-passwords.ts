import { isSecretValue } from '../../base/secret-name'
import { isOpen } from './open-value'
import type { StandIn } from './stand-in'

/** As people call it who write in another language than programs do. */
export const passwordElsewhere =
  'passwort|kennwort|wachtwoord|contraseña|contrasena|senha|mot[-_ ]?de[-_ ]?passe|parola|[şs]ifre|kata sandi|mật khẩu|' +
  'пароль|密[码碼]|口令|パスワード|비밀번호|पासवर्ड|كلمة (?:المرور|السر)'

const name = `(?:(?<![a-z\\d])(?:password|passphrase|passcode|pwd?)|(?<elsewhere>${passwordElsewhere}))`
const says = '(?:(?:is|was|adalah|es|est|è|é|ist|lautet|là|это|है|هي)(?![a-z])|[是为為は은는])'
/** "Password: …", "**Password**: `…`", "Password for admin: …", "the default password is …" */
const said = new RegExp(
  `(${name}[*_\`]{0,3}(?: (?:for|of)(?: (?!is )[\\w@.-]{1,30}){1,3})?)((?:[ \\t]?(?:[:：=]{1,2}|${says}))?[*_]{0,3}[ \\t]?)` +
    '(["\'`“「]?)((?:[\\w!$%&#@+-]|[*./](?=[\\w!$%&#@+-])){3,60})',
  'gi',
)

/** A number tells a password from other words, but also the name of an algorithm. */
const hasNumber =
  /^(?!(?:aes|argon|base|md|oauth|pbkdf|sha|utf|v)[-_]?\d)(?=.*[a-z])(?=.*\d)[\w!$%&*#@+-]{6,40}$/i
/** "Password: hashed", "The default password is random." */
const state =
  /^(?:[a-z-]{3,}(?:able|ed|ing)|blank|bytes?|char|correct|different|empty|here|int|invalid|long|missing|new|number|old|plain|public|random|safe|same|secure|short|str|strong|unique|unknown|unsafe|valid|varchar|weak|wrong)$/i

const mostAround = 120
/** Comments, lists, and lines such as "Admin password: …" */
const lineForPeople = /^[ \t]*(?:\/[/*]|[*#;>:-]|<!--|__?|(?:[A-Z][a-z]+|[^ -~]+)(?: \w+){0,3}\s?[:：])/
const tellsOne = /\b(?:admin|default|demo|initial|my|root|test) $/i
/** "Password: at least eight letters" goes on. */
const isLast = /^["'`”」]?[.)。*_]{0,3}(?:[ \t]*(?:$|\n|\*\/|-->)|[ \t]+[/(]|, ?\w{1,20}:)/

/**
 * Without the passwords that a text tells people, which are words as often as not.
 *
 * @param isForPeople whether all of it is, as in documentation
 */
export const withoutSaidPasswords = (text: string, standIn: StandIn, isForPeople = false): string =>
  text.replace(
    said,
    (
      all,
      called: string,
      elsewhere: string | undefined,
      link: string,
      quote: string,
      value: string,
      at: number,
    ) => {
      if (state.test(value) || isOpen(value) || !isSecretValue('password', value)) return all
      const line = text
        .slice(Math.max(0, at - mostAround), at)
        .split('\n')
        .at(-1)!
      const after = text.slice(at + all.length, at + all.length + mostAround)
      const isNamed = /[:：=]/.test(link)
      const isSaid = /\S/.test(link) && !isNamed
      const isTold = [
        // the password is "sunshine"
        quote && /^["'`”」]/.test(after) && (isNamed || isSaid),
        // with the password Winter2024
        hasNumber.test(value) &&
          !/^[/(]/.test(after) &&
          (elsewhere || isSaid || /\bwith (?:\w{1,9} )?$/i.test(line)),
        // # password: sunshine
        isNamed && isLast.test(after) && (isForPeople || lineForPeople.test(line + called + link)),
        // The default password is sunshine.
        isSaid && isLast.test(after) && tellsOne.test(line),
      ]
      return isTold.some(Boolean) ? called + link + quote + standIn(value) : all
    },
  )
