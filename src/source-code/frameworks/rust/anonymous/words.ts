export const keepsNothing =
  /^(?:finish|json|body|content_type|insert_header|append_header|map|and_then|filter|ok|cloned|copied|as_\w+|await|flatten|take|clone|to_\w+|into|into_\w+|map_err|and|transpose|inspect\w*|context|with_context|borrow|expose_secret)$/

/** `if !settings.auth_required`: such a setting is taken to be on. */
export const asksIfSet = /^(?:(?:require|enable|use)[sd]?_?auth\w*|auth\w*_?(?:required|enabled))$/i

export const readsHeader =
  /^(?:get|get_one|get_all|typed_get|contains_key|header|cookie|get_private|get_signed|remove)$/
export const givesParts =
  /^(?:headers(?:_mut)?|extensions(?:_mut)?|cookies|jar|request|parts?|head|parts_mut|uri|req_data|clone|inner|borrow|into_parts|as_ref|by_ref|deref)$/
export const userType = /user|claims|auth|session|identity|principal|account|token|member/i

/** `X-Request-Id`, `x-project-id` */
export const ofOtherThing = /(?:request|trace|correlation|project|tenant|org\w*|workspace)[-_]?id\b/i
export const showsWho =
  /authori[sz]ation|token|jwt|session|api[-_]?key|secret|\bauth\b|(?:^|[-_.:])(?:user|sid|key|id)\b(?!.*agent)/i

export const answersError =
  /\bHttpResponse::(?:BadRequest|NotFound|MethodNotAllowed|NotAcceptable|PayloadTooLarge|Gone|Conflict|TooManyRequests|UnprocessableEntity|InternalServerError|NotImplemented|ServiceUnavailable)$/

/** `Redirect::to("/login")`, `HttpResponse::SeeOther().insert_header((LOCATION, "/login")).finish()` */
export const leadsToSignIn =
  /^(?:\w+::)*(?:Redirect\b|HttpResponse::(?:SeeOther|Found)\b|(?:see_other|redirect\w*)\()[^;{}]*(?:log|sign)_?in/i

/** `next.run(request)`, `service.call(req)`: these pass it to the next handler. */
export const handsOn = /^(?:run|call)$/
export const ofNext = /\b(?:next|service|srv|svc|inner)\b/

export const refusesByName = /\b(?:\w+::)*(?:not_authori[sz]ed|unauthori[sz]ed|forbidden)\(/i
