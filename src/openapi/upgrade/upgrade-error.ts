/*
 * Gives failures of an upgrade one error class: `code` tells which step failed, and `issues` holds
 * what validation found, or an empty list if none was passed.
 */
import type { ValidationIssue } from '../validate/issue'

export type OpenApiUpgradeErrorCode =
  | 'INVALID_INPUT'
  | 'CIRCULAR_REFERENCE'
  | 'PARSE_OR_VALIDATE_FAILED'
  | 'FIRST_UPGRADE_FAILED'
  | 'SECOND_UPGRADE_FAILED'
  | 'VALIDATION_FAILED'

export class OpenApiUpgradeError extends Error {
  override readonly name = 'OpenApiUpgradeError'
  readonly issues: ValidationIssue[]

  constructor(
    readonly code: OpenApiUpgradeErrorCode,
    message: string,
    { issues = [], ...options }: { issues?: ValidationIssue[]; cause?: unknown } = {},
  ) {
    // `issues` is taken out beforehand, so `Error` receives only `cause`.
    super(message, options)
    this.issues = issues
  }
}

export const isOpenApiUpgradeError = (value: unknown): value is OpenApiUpgradeError =>
  value instanceof OpenApiUpgradeError
