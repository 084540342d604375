/*
 * Writes a small Django project into a temporary folder, scans it and compares the security
 * schemes of the document built from it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildDocument } from '../../../codescan/model/build-document'
import { scanProject } from '../../scan/scan-project'

// `Cars` states no rules, so both ways to sign in can only come from the settings. The token class
// is a subclass in `auth.py`, which has to be followed to its package before the word `JWT`
// applies.
test('settings say what the cookie of a session and the word before a token are', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  const files = {
    'requirements.txt': 'Django\ndjangorestframework\n',
    'settings.py': `
ROOT_URLCONF = 'urls'
SESSION_COOKIE_NAME = 'shop_session'
JWT_AUTH = {'JWT_AUTH_HEADER_PREFIX': 'JWT'}
REST_FRAMEWORK = {
    'DEFAULT_AUTHENTICATION_CLASSES': ['auth.JwtAuthentication', 'rest_framework.authentication.SessionAuthentication'],
    'DEFAULT_PERMISSION_CLASSES': ['rest_framework.permissions.IsAuthenticated'],
}`,
    'auth.py': `
from edx_rest_framework_extensions.auth.jwt import authentication
class JwtAuthentication(authentication.JwtAuthentication):
    def authenticate_credentials(self, payload): return super().authenticate_credentials(payload)`,
    'urls.py': `
from django.urls import path
from rest_framework.response import Response
from rest_framework.views import APIView
class Cars(APIView):
    def get(self, request): return Response({'doors': 4})
urlpatterns = [path('cars', Cars.as_view())]`,
  }
  for (const [path, text] of Object.entries(files)) writeFileSync(join(root, path), text)
  const { project } = await scanProject(root, () => {})
  // The result is in memory by now, so the folder is gone even if the comparison below fails.
  rmSync(root, { recursive: true })
  // The order counts, too: the token comes before the cookie, as in the settings.
  expect(Object.values(buildDocument(project).components?.securitySchemes ?? {})).toEqual([
    {
      type: 'apiKey',
      in: 'header',
      name: 'Authorization',
      description: expect.stringContaining('`JWT`'),
    },
    expect.objectContaining({ type: 'apiKey', in: 'cookie', name: 'shop_session' }),
  ])
})
