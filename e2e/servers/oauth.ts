/*
 * Plays an authorization server on a free local port. /authorize checks the client's id and leads
 * back with a token or a code; a code is remembered with its redirect address and challenge. Every
 * other path is treated as the token endpoint: the form is recorded, `check` returns an OAuth
 * error or nothing, and the answer follows from that. `codes` ties the two halves together.
 */
import { createHash, randomUUID } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

/** What the server expects of its one client and its one user. */
export const oauthClient = {
  clientId: 'korrindal tests',
  clientSecret: 'a:b c',
  username: 'tom',
  password: 'meow',
}

/**
 * An OAuth 2.0 server for all grants. Whoever comes to /authorize is signed in and sent back; with `asks` the page
 * has a button "Allow" for that. Refresh tokens stay in force and are not repeated.
 */
export async function startOAuthServer({ asks = false } = {}) {
  const codes = new Map<string, { redirectUri: string; challenge: string | null }>()
  const requests: { headers: Record<string, unknown>; fields: Record<string, string>; url: string }[] = []
  const http = createServer(async (request, response) => {
    // A request names only its path, so `URL` needs a base. `origin` gets its value further down,
    // once the port is known.
    const url = new URL(request.url!, origin)
    const given = url.searchParams
    if (url.pathname === '/authorize') {
      const target = new URL(given.get('redirect_uri')!)
      const state = given.get('state') ?? ''
      if (given.get('client_id') !== oauthClient.clientId)
        return response.writeHead(400).end('Unknown client')
      // An implicit token travels back in the fragment, a code in the query.
      if (given.get('response_type') === 'token') {
        target.hash = `${new URLSearchParams({ access_token: 'implicit', token_type: 'bearer', expires_in: '60', state })}`
      } else {
        const code = randomUUID()
        codes.set(code, { redirectUri: given.get('redirect_uri')!, challenge: given.get('code_challenge') })
        target.searchParams.set('code', code)
        target.searchParams.set('state', state)
      }
      if (!asks) return response.writeHead(302, { Location: target.href }).end()
      response.setHeader('Content-Type', 'text/html')
      return response.end(`<title>Sign in</title><a href="${target.href.replaceAll('&', '&amp;')}">Allow</a>`)
    }

    let text = ''
    for await (const chunk of request) text += chunk
    const fields = Object.fromEntries(new URLSearchParams(text))
    // Noted before the check, so refused requests are in the list too.
    requests.push({ headers: request.headers, fields, url: request.url! })
    const problem = check(fields, request.headers.authorization)
    response.writeHead(problem ? 400 : 200, { 'Content-Type': 'application/json' })
    // The access token is the name of the grant, so a test can tell from it how the token was
    // obtained.
    response.end(
      JSON.stringify(
        problem
          ? { error: problem, error_description: 'Not like this.' }
          : {
              access_token: fields.grant_type,
              token_type: 'bearer',
              expires_in: 3600,
              ...(fields.grant_type !== 'refresh_token' && { refresh_token: 'renew' }),
            },
      ),
    )
  })

  const check = (fields: Record<string, string>, authorization?: string): string | undefined => {
    const { clientId, clientSecret, username, password } = oauthClient
    // Both parts are encoded before they are joined: a ":" within the secret becomes "%3A", so the
    // one between the parts stays the only one.
    const basic = `Basic ${btoa([clientId, clientSecret].map(encodeURIComponent).join(':'))}`
    const isClient =
      authorization === basic || (fields.client_id === clientId && fields.client_secret === clientSecret)
    if (!isClient) return 'invalid_client'
    switch (fields.grant_type) {
      case 'authorization_code': {
        const { redirectUri, challenge } = codes.get(fields.code ?? '') ?? {}
        // A code is good for one attempt, even if that attempt fails.
        codes.delete(fields.code ?? '')
        // PKCE: the SHA-256 of the verifier has to equal the challenge that /authorize was given.
        // If the client used neither, the challenge `null` is turned into `undefined` and equals
        // the missing proof; with just one of the two the grant is refused.
        const proof =
          fields.code_verifier && createHash('sha256').update(fields.code_verifier).digest('base64url')
        return redirectUri === fields.redirect_uri && (challenge ?? undefined) === proof
          ? undefined
          : 'invalid_grant'
      }
      case 'password':
        return fields.username === username && fields.password === password ? undefined : 'invalid_grant'
      case 'refresh_token':
        return fields.refresh_token === 'renew' ? undefined : 'invalid_grant'
      default:
        // The one remaining grant needs nothing beyond the client's own credentials, which were
        // checked above.
        return fields.grant_type === 'client_credentials' ? undefined : 'unsupported_grant_type'
    }
  }

  await new Promise<void>((listening) => http.listen(0, '127.0.0.1', listening))
  const origin = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
  return {
    authUrl: `${origin}/authorize`,
    tokenUrl: `${origin}/token`,
    /** What came to the token endpoint. */
    requests,
    close() {
      http.closeAllConnections()
      http.close()
    },
  }
}
