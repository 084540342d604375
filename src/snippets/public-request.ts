/*
 * Copies a request for showing, with what counts as secret in its base URL, parameters, headers
 * and body replaced by references; a parameter is judged by its name and value together.
 */
import { letsIn } from '../openapi/secrets/credentials'
import { parameterName } from '../openapi/secrets/document'
import { asReference } from '../openapi/secrets/stand-in'
import { publicUrl } from '../openapi/secrets/text'
import { publicExample, publicValue } from '../openapi/secrets/value'
import type { SnippetParameter, SnippetRequest } from './request'

/** A program then names what its reader has to fill in. */
export function publicRequest(request: SnippetRequest): SnippetRequest {
  const { baseUrl, parameters, headers, body } = request
  return {
    ...request,
    baseUrl: publicUrl(baseUrl),
    parameters: parameters.map(publicParameter),
    headers: headers.map(publicParameter),
    body: body && {
      ...body,
      value:
        typeof body.value === 'string' ? publicValue(body.value) : publicExample(body.value, asReference),
    },
  }
}

function publicParameter(parameter: SnippetParameter): SnippetParameter {
  const { name, value } = parameter
  // The name from parameterName goes first, the plain one only where there is none. A secret loses
  // its whole value; any other still passes through publicExample.
  const isSecret = letsIn(parameterName(parameter) ?? name, value)
  return { ...parameter, value: isSecret ? asReference(name) : publicExample(value, asReference, name) }
}
