/*
 * Resolves an operation reference, a language and a client name from untyped arguments and
 * generates HTTP client code for them. The reference is settled first, against the inventory and
 * then the document, because the code can only be written for an operation that exists. The whole
 * code goes to the user on a card, while the model gets the choices made, a line count and a
 * preview.
 */
import { errorText } from '../../base/error-text'
import { isRecord } from '../../base/record'
import { parseOperationRef } from '../../openapi/operation-ref'
import { findOperation } from '../../openapi/reading/operations'
import { clientCodeGroups, generateClientCode } from '../../snippets/client-code'
import { type AssistantTool, parametersOf, toolFailure, toolText, trimmedArgument } from './assistant-tool'
import { noSuchOperation, operationRefOf } from './document-tools'

export const clientCodeTool: AssistantTool = {
  id: 'clientcode.generate',
  risk: 'read',
  argsHint: '{ "ref": "GET /pets", "language": "python", "client"?: "requests" }',
  parameters: parametersOf(
    {
      ref: { type: 'string', description: 'Operation reference: "METHOD /path".' },
      language: {
        type: 'string',
        default: 'python',
        description:
          'python, javascript, node, go, java, csharp, php, ruby, rust, kotlin, swift, c, shell and more; python when omitted.',
      },
      client: {
        type: 'string',
        description: 'Client library of that language, for example "requests" for python.',
      },
    },
    'ref',
  ),
  description:
    'Writes ready-to-run HTTP client code for one operation and shows it to the user in a code card where they can switch language and client. Read-only. Never paste the code into your message. Languages: c, csharp, go, java, javascript, node, kotlin, php, python, ruby, rust, shell, swift and more.',
  async run(args, { readSpec }) {
    const { document, inventory } = await readSpec()
    // A missing or non-text ref becomes an empty string, so the lookup and the failure message
    // below have a string to work with.
    const given = trimmedArgument(args.ref) ?? ''
    const ref = operationRefOf(given, inventory)
    const place = ref && parseOperationRef(ref)
    if (!place) {
      return toolFailure(toolText('client.generate'), 'Argument "ref" must look like "GET /pets".')
    }
    // The document is undefined where its text can't be read, so that case and an unknown
    // operation end in the same answer.
    if (!isRecord(document) || !findOperation(document, place)) {
      return toolFailure(toolText('client.generateFor', { ref }), noSuchOperation(given, inventory))
    }
    // " Python " becomes "python", and a blank or missing language counts as python. An unknown
    // one finds no group, which leaves clients empty and ends in the failure below.
    const language = trimmedArgument(args.language)?.toLowerCase() ?? 'python'
    const label = toolText('client.generateLanguage', { language })
    const groups = clientCodeGroups()
    const clients = groups.find((group) => group.language === language)?.clients ?? []
    const wanted = trimmedArgument(args.client)?.toLowerCase()
    // An unknown client is no error: the first of the language takes its place, and the output
    // names the one used.
    const client = clients.find((name) => name === wanted) ?? clients[0]
    if (!client) {
      const available = groups.map((group) => group.language).join(', ')
      return toolFailure(label, `No client generator for language "${language}". Available: ${available}`)
    }
    try {
      const code = generateClientCode(document, place, language, client)
      const lines = code.split('\n')
      const output = { generated: true, ref, language, client }
      // Code of 60 lines gives lineCount 60 and a preview of the first 24.
      return {
        ok: true,
        label: toolText('client.generated', { language, ref }),
        output: { ...output, lineCount: lines.length, preview: lines.slice(0, 24).join('\n') },
        card: { type: 'client-code', ref, language, client, code },
      }
    } catch (error) {
      // The fallback covers an error whose text is empty.
      return toolFailure(label, errorText(error) || 'Client generation failed.')
    }
  },
}
