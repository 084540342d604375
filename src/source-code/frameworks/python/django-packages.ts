/*
 * Tells what views and lists of addresses from Django packages answer, going by their names alone.
 * pathsOfPackage expands the rows of a table into one Known per method and path, and answerPage
 * turns a Known that is a page into an answer. showAs starts from the dotted path of a single view
 * instead: it builds a Known from the accounts table for answerPage, or replies from shown.
 * admitted and methodsOfForeign judge the same kind of name and say who gets in and which methods
 * are taken.
 */
import type { JsonObject } from '../../../base/record'
import { formType } from '../../program/contract'
import { membersOf } from '../../program/values'
import { anyObject, each, string } from '../../types/basics'
import type { Reading } from '../routes'
import { settingNamed } from './django-settings'

/** Something of a package answers this method. */
export const answering = 'django.answering'

/**
 * What packages answer whose lists of addresses a program includes: to everybody, or to those who have signed in on
 * their pages. Of others, the settings of the package decide it. A page shows a form with the fields that follow, or
 * with none (`-`); if nothing follows, the program may change them.
 */
const packages: Record<string, string> = {
  'django.contrib.auth.urls': `
    GET,POST login/ public page username password
    POST logout/ public page -
    GET,POST password_change/ session page old_password new_password1 new_password2
    GET password_change/done/ session page
    GET,POST password_reset/ public page email
    GET password_reset/done/ public page
    GET,POST reset/<uidb64>/<token>/ public page new_password1 new_password2
    GET reset/done/ public page`,
  'dj_rest_auth.urls': `
    POST password/reset/
    POST password/reset/confirm/
    POST login/
    POST logout/
    GET,PUT,PATCH user/
    POST password/change/`,
  'dj_rest_auth.registration.urls': `
    POST
    POST verify-email/
    POST resend-email/`,
  'knox.urls': `
    POST login/
    POST logout/
    POST logoutall/`,
  'djoser.urls': `
    GET,POST users/
    GET,PUT,PATCH,DELETE users/me/
    POST users/activation/
    POST users/resend_activation/
    POST users/set_password/
    POST users/reset_password/
    POST users/reset_password_confirm/
    POST users/set_username/
    POST users/reset_username/
    POST users/reset_username_confirm/
    GET,PUT,PATCH,DELETE users/<id>/`,
  'djoser.urls.jwt': `
    POST jwt/create/
    POST jwt/refresh/
    POST jwt/verify/`,
  'djoser.urls.authtoken': `
    POST token/login/
    POST token/logout/`,
  'allauth.urls': `
    GET,POST signup/ public page
    GET,POST login/ public page login password remember?
    GET,POST logout/
    GET,POST reauthenticate/ session page password
    GET,POST password/change/ session page oldpassword password1 password2
    GET,POST password/set/ session page password1 password2
    GET inactive/ public page
    GET,POST email/ session page
    GET confirm-email/ public page
    GET,POST confirm-email/<key>/ public page -
    GET,POST password/reset/ public page email
    GET password/reset/done/ public page
    GET,POST password/reset/key/<uidb36>-<key>/ public page password1 password2
    GET password/reset/key/done/ public page`,
  'allauth.headless.urls': `
    GET <client>/v1/config
    POST <client>/v1/auth/login
    POST <client>/v1/auth/signup
    GET,POST <client>/v1/auth/email/verify
    POST <client>/v1/auth/email/verify/resend
    POST <client>/v1/auth/phone/verify
    POST <client>/v1/auth/phone/verify/resend
    POST <client>/v1/auth/reauthenticate
    POST <client>/v1/auth/password/request
    GET,POST <client>/v1/auth/password/reset
    POST browser/v1/auth/provider/redirect
    POST <client>/v1/auth/provider/token
    GET,POST <client>/v1/auth/provider/signup
    POST <client>/v1/auth/2fa/authenticate
    POST <client>/v1/auth/2fa/reauthenticate
    POST <client>/v1/auth/code/confirm
    GET,DELETE <client>/v1/account/providers
    GET,POST,PUT,PATCH,DELETE <client>/v1/account/email
    GET,POST <client>/v1/account/phone
    GET <client>/v1/account/authenticators
    GET,POST,DELETE <client>/v1/account/authenticators/totp
    GET,POST <client>/v1/account/authenticators/recovery-codes
    GET,DELETE <client>/v1/auth/session
    GET,DELETE <client>/v1/auth/sessions
    POST <client>/v1/account/password/change
    POST app/v1/tokens/refresh`,
  'allauth.idp.urls': `
    GET .well-known/openid-configuration
    GET .well-known/jwks.json
    GET,POST identity/o/authorize
    GET,POST identity/o/device
    POST identity/o/api/token
    POST identity/o/api/revoke
    POST identity/o/api/device/code
    GET identity/o/api/userinfo`,
  'oauth2_provider.urls': `
    GET,POST authorize/ session
    POST token/
    POST revoke_token/
    POST introspect/
    GET applications/ session page
    GET,POST applications/register/ session page
    GET applications/<pk>/ session page
    GET,POST applications/<pk>/delete/ session page -
    GET,POST applications/<pk>/update/ session page
    GET authorized_tokens/ session page
    GET,POST authorized_tokens/<pk>/delete/ session page -`,
  'social_django.urls': `
    GET login/<backend>/ public
    GET,POST complete/<backend>/ public
    POST disconnect/<backend>/ session
    POST disconnect/<backend>/<association_id>/ session`,
  'django_prometheus.urls': 'GET metrics',
  'health_check.urls': 'GET',
  'django.conf.urls.i18n': 'POST setlang/ public',
}
// These names share the rows of dj_rest_auth, so a change there counts for both. The two lines
// have to follow the table they read from.
packages['rest_auth.urls'] = packages['dj_rest_auth.urls']!
packages['rest_auth.registration.urls'] = packages['dj_rest_auth.registration.urls']!

/**
 * What is absent carries meaning. No who leaves the question to the settings of the package, and
 * no fields means that the form isn't known, whereas an empty list is a form that sends nothing.
 */
export interface Known {
  method: string
  path: string
  who?: 'public' | 'session'
  isPage?: boolean
  /** What the form of a page sends. */
  fields?: readonly string[]
}

export const pathsOfPackage = (name: string): Known[] =>
  (packages[name]?.trim().split('\n') ?? []).flatMap((line) => {
    // The words of a row are told apart by place alone, so a row can't say page without saying
    // who. 'POST' by itself has an empty path, the address where the list is included. A package
    // that isn't in the table gives no rows.
    const [methods = '', path = '', who, page, ...fields] = line.trim().split(' ')
    // 'POST logout/ public page -' gives an empty list of fields, 'GET,POST email/ session page'
    // no fields at all. answerPage treats the two differently when a form is sent.
    const shown = page
      ? { isPage: true, ...(fields.length > 0 && { fields: fields.filter((one) => one !== '-') }) }
      : {}
    // Browsers and apps have addresses of their own.
    const paths = /<client>/.test(path)
      ? ['browser', 'app'].map((one) => path.replace('<client>', one))
      : [path]
    // A row with GET,POST and a client in its path comes out as four entries: two methods for
    // browser, two for app. who is left off if the row has none.
    return paths.flatMap((one) =>
      methods
        .split(',')
        .map((method) => ({ method, path: one, ...shown, ...(who && { who: who as Known['who'] }) })),
    )
  })

/** What a page of a package answers: it shows a form, and leads to another page when that was sent. */
export function answerPage({ contract }: Reading, { isPage, fields }: Known): void {
  const isSent = contract.method === 'POST'
  // A sent form with unknown fields gets no answer here, so the contract claims nothing about it.
  // An empty list is truthy and goes on to the redirect.
  if (!isPage || (isSent && !fields)) return
  contract.isFollowed = true
  if (!isSent) contract.reply({ schema: string, mediaType: 'text/html' })
  else {
    for (const name of fields ?? []) {
      // 'remember?' becomes an input named remember that isn't required, 'password' a required
      // one. The body is asked for inside the loop, so a form without fields adds none to the
      // contract.
      const input = contract.bodyAs(formType).get(name.replace('?', ''))
      input.schema = string
      input.required = !name.endsWith('?')
    }
    contract.reply({ status: '302' })
  }
}

/** What views of packages show, by their names. */
const shown: Record<string, { mediaType: string; schema: JsonObject }> = {
  ...each('SpectacularAPIView SpectacularJSONAPIView', { mediaType: 'application/json', schema: anyObject }),
  ...each('SpectacularSwaggerView SpectacularRedocView SpectacularSwaggerSplitView', {
    mediaType: 'text/html',
    schema: string,
  }),
  JavaScriptCatalog: { mediaType: 'text/javascript', schema: string },
  Feed: { mediaType: 'application/rss+xml', schema: string },
  sitemap: { mediaType: 'application/xml', schema: string },
}

/** The forms on pages of accounts, where a program names their views by themselves; some only show something (`''`). */
const accounts: Record<string, string> = {
  'django.contrib.auth.views.LoginView': 'username password',
  'django.contrib.auth.views.LogoutView': '-',
  'django.contrib.auth.views.PasswordChangeView': 'old_password new_password1 new_password2',
  'django.contrib.auth.views.PasswordChangeDoneView': '',
  'django.contrib.auth.views.PasswordResetView': 'email',
  'django.contrib.auth.views.PasswordResetDoneView': '',
  'django.contrib.auth.views.PasswordResetConfirmView': 'new_password1 new_password2',
  'django.contrib.auth.views.PasswordResetCompleteView': '',
  ...each('allauth.account.views.LoginView allauth.account.views.login', 'login password remember?'),
  ...each('allauth.account.views.LogoutView allauth.account.views.logout', '-'),
  ...each('allauth.account.views.PasswordResetView allauth.account.views.password_reset', 'email'),
  ...each(
    'allauth.account.views.PasswordChangeView allauth.account.views.password_change',
    'oldpassword password1 password2',
  ),
}

/** Whether a view of a package is one of those. */
export const isAccount = (path: string): boolean => Object.hasOwn(accounts, path)

/** Answers as a view of a package does, if its name says that. */
export function showAs(reading: Reading, path: string): void {
  const { tracer, contract } = reading
  const form = accounts[path]
  if (form !== undefined) {
    // Both '-' and '' end up as an empty list, which isn't the same as undefined: answerPage still
    // answers a POST with 302.
    const fields = form.split(' ').filter((one) => /\w/.test(one))
    answerPage(reading, { method: contract.method, path: '', isPage: true, fields })
    return
  }
  // Here the last part of the path is enough: drf_spectacular.views.SpectacularAPIView finds
  // SpectacularAPIView. A name in neither table leaves the contract untouched.
  const page = shown[path.split('.').at(-1)!]
  if (!page) return
  contract.isFollowed = true
  contract.reply(page)
  const rules = membersOf(settingNamed(tracer, 'SPECTACULAR_SETTINGS')).get('SERVE_PERMISSIONS')
  if (!rules || !path.startsWith('drf_spectacular.')) return
  // SERVE_PERMISSIONS is set, but its rules aren't read here. So the route no longer counts as
  // open, and a gap says that sign-in is unknown.
  contract.isOpen = false
  contract.gaps.add('auth-unknown')
}

/** Whom views of the framework itself let in. */
export function admitted(name: string): Known['who'] {
  if (/^(?:drf_spectacular|django)\.views\.|^django\.contrib\.(?:syndication|sitemaps)\./.test(name))
    return 'public'
  // undefined means that the name doesn't decide it. Views of allauth get past this line through
  // isAccount, as they don't begin with django.contrib.auth.
  if (!name.startsWith('django.contrib.auth.') && !isAccount(name)) return undefined
  // PasswordChangeView, PasswordChangeDoneView and password_change need a session.
  // PasswordResetView is public, since whoever forgot a password can't sign in first.
  return /Password_?Change/i.test(name) ? 'session' : 'public'
}

/** What a view of a package takes, by its name: those that sign users in or out take a body, others show something. */
export function methodsOfForeign(name: string): string[] {
  // The order of the checks matters. get_schema_view() has a bracket and would end up without
  // methods in the second one, and allauth functions such as password_reset would get '*' from the
  // rule for functions.
  const own = name.split('.').at(-1)!
  // `get_schema_view(title='Shop')`
  if (own === 'get_schema_view()') return ['GET']
  // A name such as django.contrib.admin.site.urls, or the result of a call, is no single view and
  // takes no method.
  if (!/View$/.test(own) && /\(|\.(?:urls|site|serve|static)$/.test(name)) return []
  // Pages of accounts that only show something say so.
  if (name.startsWith('allauth.'))
    return /(?:index|done|sent|inactive|error|cancell?ed|(?:view|download)_?recovery_?codes)(?:View)?$/i.test(
      own,
    )
      ? ['GET']
      : ['GET', 'POST']
  // A function takes all.
  if (!/^[A-Z]/.test(own)) return ['*']
  if (
    /^(?:knox|dj_rest_auth|rest_\w*auth|rest_registration|rest_framework_simplejwt|oauth2_provider)\b/.test(
      name,
    )
  ) {
    if (/\.UserDetailsView$/.test(name)) return ['GET', 'PUT', 'PATCH']
    // TokenObtainPairView and LoginView take POST without GET here, as these packages show no form
    // page for them. A name that fits no pattern takes GET.
    return /(?:Log(?:in|out)\w*|Token\w*|Password\w*|Regist\w+|Verif\w+|\w*Verification)View$/.test(name)
      ? ['POST']
      : ['GET']
  }
  if (/\.LogoutView$/.test(name)) return ['POST']
  // View has to follow directly, so PasswordChangeView takes GET and POST while
  // PasswordChangeDoneView falls to GET.
  return /(?:Login|Sign[uU]p|Register|Registration|Password(?:Change|Reset|ResetConfirm))View$/.test(name)
    ? ['GET', 'POST']
    : ['GET']
}
