/*
 * Models the responses that Python handlers build, so that their body, status and media type can
 * be read without running the program. Calls to known constructors yield an outside value with the
 * path 'response', whose data is a MadeResponse. Later assignments to a header or status find that
 * same record through responseIn and change it in place. Where an assignment may not always
 * happen, the record stays as it is.
 */
import { recordOf } from '../../../base/record'
import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import { membersOf, oneOf, outside, plainTextOf, shaped, unknown, type Value } from '../../program/values'
import { binary, each } from '../../types/basics'
import { statusOf } from '../status'

/** A response that a handler makes itself: what it holds, and how. */
export interface MadeResponse {
  value?: Value
  status?: string
  mediaType?: string
}

/** Of an answer whose type only the running program knows. */
export const anyType = '*/*'

/**
 * A usual status also marks a response without a body of its own: for RedirectResponse the first
 * argument is an address, so no value is kept, and the status is 307 unless another is given.
 */
const made =
  (mediaType: string | undefined, usual?: string): Native =>
  ({ args, named }) => {
    const value = named.get('content') ?? args[0]
    // A status that is given but can't be read becomes 'default'; one that is absent leaves the
    // usual one, if there is one.
    const said = named.get('status_code') ?? named.get('status') ?? args[1]
    // `status_code=error.status_code`: only the running program knows.
    const status = statusOf(said) ?? (said ? 'default' : usual)
    const type =
      plainTextOf(named.get('media_type') ?? named.get('mimetype') ?? named.get('content_type')) ?? mediaType
    const data: MadeResponse = {
      ...(value && !usual && { value }),
      ...(status && { status }),
      ...(type && { mediaType: type }),
    }
    return outside('response', { data })
  }

const page: Native = ({ named }) => {
  const status = statusOf(named.get('status_code'))
  const value = shaped({ type: 'string' })
  return outside('response', {
    data: { value, mediaType: 'text/html', ...(status && { status }) } satisfies MadeResponse,
  })
}

/** The responses of Starlette, which FastAPI hands on under its own name. */
export const starletteResponses: Knowledge = {
  calls: {
    ...each(
      'starlette.templating.Jinja2Templates().TemplateResponse fastapi.templating.Jinja2Templates().TemplateResponse',
      page,
    ),
    ...methodsOf(
      ['fastapi.openapi.docs'],
      each('get_swagger_ui_html get_redoc_html get_swagger_ui_oauth2_redirect_html', page),
    ),
    ...methodsOf(['starlette.responses', 'fastapi.responses', 'fastapi'], {
      ...each('JSONResponse ORJSONResponse UJSONResponse', made('application/json')),
      PlainTextResponse: made('text/plain'),
      HTMLResponse: made('text/html'),
      Response: made(undefined),
      RedirectResponse: made(undefined, '307'),
      ...each('FileResponse StreamingResponse', (({ named }: Call) => {
        const headers = [...membersOf(named.get('headers'))]
        const [, said] = headers.find(([name]) => /^content-type$/i.test(name)) ?? []
        const type = named.get('media_type') ?? said
        const mediaType = type ? (plainTextOf(type)?.split(';')[0] ?? anyType) : 'application/octet-stream'
        const value: Value = mediaType === 'text/event-stream' ? unknown : { is: 'shaped', schema: binary }
        return outside('response', { data: { value, mediaType } satisfies MadeResponse })
      }) as Native),
    }),
  },
}

/** The one that a value is, or builds on: `class Refusal(JsonResponse)`. */
export function responseIn(value: Value): MadeResponse | undefined {
  const one = value.is === 'object' ? oneOf(value.members.get('super')) : value
  return one.is === 'outside' && one.path === 'response' ? (one.data as MadeResponse) : undefined
}

/** `response['Content-Type'] = 'application/zip'`, `response.headers['Content-Type'] = …` */
const typedLater: Native = ({ self, args: [said], data }) => {
  const one = oneOf(self)
  // The assignment may be on the headers of a response, so the object they belong to is tried as
  // well.
  const made = responseIn(one) ?? (one.is === 'outside' && one.self ? responseIn(one.self) : undefined)
  const type = plainTextOf(said)?.split(';')[0]
  // Without a body, a readable type or certainty that the assignment runs, the record keeps what
  // it had.
  if (!made?.value || !type || !recordOf(data).isSure) return unknown
  made.mediaType = type
  // A textual type such as text/csv keeps the known value, but application/zip turns it into
  // binary.
  if (!/json|text|xml|script/.test(type)) made.value = shaped(binary)
  return unknown
}

/** `response = jsonify(…); response.status_code = 403`; if only some get that, either may be the status. */
export const setLater: Record<string, Native> = {
  ...each(
    'response.Content-Type= response.content_type= response.mimetype= response.headers.Content-Type=',
    typedLater,
  ),
  'response.status_code=': ({ self, args, tracer, data }) => {
    const [made, status] = [responseIn(oneOf(self)), statusOf(args[0])]
    if (made && status && recordOf(data).isSure) made.status = status
    else if (made && status) tracer.contract.reply({ ...made, status })
    return unknown
  },
}
