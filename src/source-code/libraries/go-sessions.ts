import { type Knowledge, methodsOf, type Native } from '../program/natives'
import { membersOf, outside, plainTextOf, textOf, unknown } from '../program/values'
import { each } from '../types/basics'
import { noteSessionCookie } from './script-sessions'

// A manager of sessions keeps what a program in Go knows of its visitors, and finds them by a cookie.

const manager = 'scs.SessionManager'

/** What a cookie is called that is given no name. */
const usual = 'session'

const asked: Native = ({ tracer }) => {
  noteSessionCookie(tracer, usual)
  tracer.contract.asksSession = true
  return unknown
}

/** `router.Use(sessions.Sessions("shop", store))`: the first argument names the cookie. */
const middleware: Native = ({ tracer, args }) => {
  noteSessionCookie(tracer, usual, textOf(args[0]))
  return outside('sessions.Sessions()', { args })
}

/** `session.New(session.Config{KeyLookup: "cookie:shop"})` of Fiber */
const store: Native = ({ tracer, args }) => {
  const settings = membersOf(args[0])
  const said = plainTextOf(settings.get('KeyLookup') ?? settings.get('CookieName'))
  noteSessionCookie(tracer, 'session_id', said?.replace(/^cookie:/, ''))
  return outside('session.New()', { args })
}

export const goSessions: Knowledge = {
  calls: {
    ...each('session.New session.NewStore', store),
    'sessions.Sessions': middleware,
    'scs.New': () => outside(manager),
    ...methodsOf([manager], {
      ...each('Exists Get GetString GetBool GetInt GetInt32 GetInt64 GetFloat GetBytes GetTime', asked),
      'Cookie.Name=': ({ tracer, args }) => {
        noteSessionCookie(tracer, usual, textOf(args[0]))
        return unknown
      },
    }),
  },
}
