import type { OpenApiDocument } from '../document'
import { type OpenApiValidationResult, validateOpenApiDocument } from '../validate/validate-document'
import { upgradeFrom20To30 } from './from-20-to-30'
import { upgradeFrom30To31 } from './from-30-to-31'
import { upgradeFrom31To32 } from './from-31-to-32'
import { ownCopy } from './own-copy'
import { OpenApiUpgradeError, type OpenApiUpgradeErrorCode } from './upgrade-error'

/**
 * A valid OpenAPI 3.2 document from one of any version, parsed or as JSON or YAML text. A parsed document stays as it
 * is; the result is the caller's own. Every failure is an `OpenApiUpgradeError`.
 *
 * @param options.validateResult whether the result is checked as the input was; the default
 */
export async function upgradeToOpenApi32(
  input: unknown,
  { validateResult = true }: { validateResult?: boolean } = {},
): Promise<OpenApiDocument> {
  const source = typeof input === 'string' ? input : ownCopy(input)
  const given = await attempt(
    'PARSE_OR_VALIDATE_FAILED',
    'The document could not be parsed or validated.',
    () => validateOpenApiDocument(source),
  )
  if (!given.valid) {
    const message = `The input is not a valid OpenAPI document: ${firstIssue(given)}`
    throw new OpenApiUpgradeError('PARSE_OR_VALIDATE_FAILED', message, { issues: given.errors })
  }
  const intermediate = await attempt(
    'FIRST_UPGRADE_FAILED',
    'The 2.0/3.0-to-3.1 upgrader threw while converting the document.',
    () => upgradeFrom30To31(upgradeFrom20To30(given.specification!)),
  )
  const upgraded = await attempt(
    'SECOND_UPGRADE_FAILED',
    'The 3.1-to-3.2 upgrader threw while converting the document.',
    () => upgradeFrom31To32(intermediate),
  )
  if (validateResult) {
    const result = await attempt(
      'VALIDATION_FAILED',
      'The validator threw while checking the upgraded document.',
      () => validateOpenApiDocument(upgraded),
    )
    if (!result.valid) {
      const message = `The upgraded document is not valid OpenAPI 3.2: ${firstIssue(result).replace(/\.?$/, '.')}`
      throw new OpenApiUpgradeError('VALIDATION_FAILED', message, { issues: result.errors })
    }
  }
  return upgraded
}

const firstIssue = ({ errors }: OpenApiValidationResult): string => errors[0]!.message

async function attempt<T>(
  code: OpenApiUpgradeErrorCode,
  message: string,
  work: () => T,
): Promise<Awaited<T>> {
  try {
    return await work()
  } catch (cause) {
    throw new OpenApiUpgradeError(code, message, { cause })
  }
}
