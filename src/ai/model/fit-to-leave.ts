import { withoutSecrets } from '../../openapi/secrets/without-secrets'

/**
 * The body of a request as it may leave for a model. Every text in its messages goes through here, whoever wrote it:
 * documents, logs and source code hold keys that nobody thinks of.
 *
 * @param known values that are secret whatever they look like
 */
export const fitToLeave = (body: string, known: readonly string[]): string =>
  JSON.stringify(
    JSON.parse(body, (name, value) =>
      typeof value === 'string' && (name === 'content' || name === 'text')
        ? // Half of a character that takes two places makes some services refuse the whole request.
          withoutSecrets(value, known).replace(/\p{Surrogate}/gu, '\uFFFD')
        : value,
    ),
  )
