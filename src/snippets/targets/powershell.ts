/*
 * Builds PowerShell scripts around one of two cmdlets that share a template. invoke takes the
 * cmdlet name, extra notes and the lines that print the answer, and returns the generator for a
 * request. The script collects its arguments in `$parameters`, to which bodyLines adds the body,
 * and splats them into the call, so the table has to be complete before the `try` block.
 */
import { code, spaced } from '../code'
import { quotePowerShell as q } from '../literals'
import { pathNotes } from '../notes'
import { groupHeaders, headerKey, type OutgoingBody, outgoing, type Part } from '../outgoing'
import type { SnippetRequest } from '../request'
import { resolveTimeoutMs } from '../timeout'

const maxSeconds = 2_147_483_647
/** Those that `Method` takes; others go as `CustomMethod`. */
const knownMethods = ['GET', 'HEAD', 'POST', 'PUT', 'DELETE', 'TRACE', 'OPTIONS', 'MERGE', 'PATCH']

const invoke = (cmdlet: string, notes: string[], answer: string[]) => (request: SnippetRequest) => {
  // Rounding up turns 1500 ms into 2 seconds. Rounding down would turn 1 to 999 ms into 0, which
  // means no timeout at all.
  const seconds = Math.ceil(resolveTimeoutMs(request) / 1000)
  // This stops the generator, not the script: 2,147,483,647,000 ms still passes, and one
  // millisecond more fails.
  if (seconds > maxSeconds) throw new Error('PowerShell timeout exceeds the supported Int32 seconds range')
  const { method, url, headers, body } = outgoing(request)
  // Content-Type has a parameter of its own, so it is taken out of `$headers`. If it occurs more
  // than once, the first value is used.
  const type = headers.find(([name]) => headerKey(name) === 'content-type')?.[1]
  const others = headers.filter(([name]) => headerKey(name) !== 'content-type')
  // The backslash before `${statusCode}` keeps JavaScript from filling it in. PowerShell needs the
  // braces there, because a colon right after a bare name would be read as part of the variable.
  // The new exception keeps the caught one as its inner exception.
  return code`
    # Requires PowerShell 7.4 or later.
    # Timeout is rounded up to whole seconds; 0 disables it.
    # Limits connection and socket inactivity, not total transfer time.
    # Multipart uploads require ${cmdlet} -Form support.
    # Repeated request-header values are combined with commas.
    ${notes}

    ${spaced(pathNotes(body).map((note) => `# ${note}`))}
    $headers = @{}
    ${groupHeaders(others).map(({ name, values }) => `$headers[${q(name)}] = ${q(values.join(', '))}`)}

    $parameters = @{
      ${knownMethods.includes(method) ? 'Method' : 'CustomMethod'} = ${q(method)}
      Uri = ${q(url)}
      Headers = $headers
      ConnectionTimeoutSeconds = ${seconds}
      OperationTimeoutSeconds = ${seconds}
      ErrorAction = 'Stop'
      ${type !== undefined && [`ContentType = ${q(type)}`]}
    }
    ${bodyLines(body)}

    try {
      $response = ${cmdlet} @parameters
      ${answer}
    } catch {
      $statusCode = $null
      $responseBody = $null

      if ($null -ne $_.Exception.Response) {
        $statusCode = [int]$_.Exception.Response.StatusCode
      }

      if ($null -ne $_.ErrorDetails -and $_.ErrorDetails.Message) {
        $responseBody = $_.ErrorDetails.Message
      }

      if ($null -ne $statusCode) {
        $message = "HTTP \${statusCode}: \${responseBody}"
      } else {
        $message = $_.Exception.Message
      }

      throw [System.Net.Http.HttpRequestException]::new(
        $message,
        $_.Exception
      )
    }
  `
}

/**
 * Invoke-RestMethod parses JSON into objects, so the script turns them back into text. The default
 * depth of ConvertTo-Json would cut off deeper nesting.
 */
export const invokeRestMethod = invoke(
  'Invoke-RestMethod',
  ['# Multipart file name and media-type overrides are not supported by -Form.'],
  ['', 'if ($null -ne $response) {', '  $response | ConvertTo-Json -Depth 100', '}'],
)

export const invokeWebRequest = invoke('Invoke-WebRequest', [], ['$response.Content'])

function bodyLines(body: OutgoingBody): string[] {
  if (body.kind === 'text') return ['', `$parameters['Body'] = ${q(body.text)}`]
  if (body.kind === 'file') return ['', `$parameters['InFile'] = ${q(body.file.path)}`]
  if (body.kind !== 'multipart') return []
  // `[ordered]` keeps the fields in the order in which they are added; a plain hashtable would
  // not.
  return ['', '$form = [ordered]@{}', ...formLines(body.parts), '', "$parameters['Form'] = $form"]
}

/** A list of values sends its field once for each. */
const formLines = (parts: Part[]): string[] =>
  [...new Set(parts.map(({ name }) => name))].map((name) => {
    const values = parts
      .filter((part) => part.name === name)
      .map(({ text, file }) => (file ? `Get-Item -LiteralPath ${q(file.path)} -ErrorAction Stop` : q(text)))
    // For a=1, b=2, a=3, `a` gets a list of both values and `b` a single one, so the second `a`
    // moves ahead of `b`. List items are put in parentheses because Get-Item is a command and
    // would otherwise take the comma as part of its arguments.
    return `$form[${q(name)}] = ${values.length > 1 ? `@(${values.map((value) => `(${value})`).join(', ')})` : values[0]}`
  })
