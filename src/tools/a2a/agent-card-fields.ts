/**
 * Describes the messages of an Agent Card as data, so that code can walk a card field by field
 * without a class for each message. A walk starts at `AgentCard` and follows the `type` of a field
 * to the entry of that name: `skills` is a repeated `AgentSkill`, whose fields stand under that
 * key. Scalars and `google.protobuf.Struct` have no entry and end the walk. Fields used often are
 * shared constants, which `required` copies instead of changing. `satisfies` checks the shape of
 * each entry while keeping the exact keys of the table known to the compiler.
 */
type Mode = '' | 'optional' | 'repeated' | 'map'

/**
 * `type` is a plain string, so the compiler doesn't notice a misspelt message name; each one has
 * to match a key of the table exactly.
 */
interface Field {
  /** "string", "bool", "google.protobuf.Struct" for any object, or another message of the table. */
  type: string
  /** Empty for one value. An "optional" one counts even when it has its default. */
  mode: Mode
  /**
   * Independent of `mode`: a list or a map can be required as well, as `skills` and the `scopes`
   * of some flows are.
   */
  required: boolean
}

/**
 * Fields start as not required, so that an entry of the table has to say `required` where it means
 * it.
 */
const field = (type: string, mode: Mode = ''): Field => ({ type, mode, required: false })
/**
 * Returns a copy, because `text` and its like are shared by many entries. Setting the flag in
 * place would make `description` of `MutualTlsSecurityScheme` required as soon as `name` of
 * `AgentCard` is.
 */
const required = (known: Field): Field => ({ ...known, required: true })
const text = field('string')
const texts = field('string', 'repeated')
const optionalText = field('string', 'optional')
/**
 * With this mode `streaming: false` counts as a value that was given, whereas `false` for a plain
 * `bool` such as `pkceRequired` is just its default.
 */
const optionalFlag = field('bool', 'optional')
/**
 * A map from any key to a text, used for the scopes of the OAuth flows.
 */
const textMap = field('string', 'map')

/** What A2A 1.0 says of an Agent Card: each message with its fields. */
export const AgentCardFieldTable = {
  AgentCard: {
    name: required(text),
    description: required(text),
    supportedInterfaces: required(field('AgentInterface', 'repeated')),
    provider: field('AgentProvider'),
    version: required(text),
    documentationUrl: optionalText,
    capabilities: required(field('AgentCapabilities')),
    securitySchemes: field('SecurityScheme', 'map'),
    securityRequirements: field('SecurityRequirement', 'repeated'),
    defaultInputModes: required(texts),
    defaultOutputModes: required(texts),
    skills: required(field('AgentSkill', 'repeated')),
    iconUrl: optionalText,
  },
  AgentSkill: {
    id: required(text),
    name: required(text),
    description: required(text),
    tags: required(texts),
    examples: texts,
    inputModes: texts,
    outputModes: texts,
    securityRequirements: field('SecurityRequirement', 'repeated'),
  },
  SecurityRequirement: { schemes: field('StringList', 'map') },
  StringList: { list: texts },
  SecurityScheme: {
    apiKeySecurityScheme: field('APIKeySecurityScheme'),
    httpAuthSecurityScheme: field('HTTPAuthSecurityScheme'),
    oauth2SecurityScheme: field('OAuth2SecurityScheme'),
    openIdConnectSecurityScheme: field('OpenIdConnectSecurityScheme'),
    mtlsSecurityScheme: field('MutualTlsSecurityScheme'),
  },
  MutualTlsSecurityScheme: { description: text },
  OpenIdConnectSecurityScheme: { description: text, openIdConnectUrl: required(text) },
  OAuth2SecurityScheme: {
    description: text,
    flows: required(field('OAuthFlows')),
    oauth2MetadataUrl: text,
  },
  OAuthFlows: {
    authorizationCode: field('AuthorizationCodeOAuthFlow'),
    clientCredentials: field('ClientCredentialsOAuthFlow'),
    implicit: field('ImplicitOAuthFlow'),
    password: field('PasswordOAuthFlow'),
    deviceCode: field('DeviceCodeOAuthFlow'),
  },
  DeviceCodeOAuthFlow: {
    deviceAuthorizationUrl: required(text),
    tokenUrl: required(text),
    refreshUrl: text,
    scopes: required(textMap),
  },
  PasswordOAuthFlow: { tokenUrl: text, refreshUrl: text, scopes: textMap },
  ImplicitOAuthFlow: { authorizationUrl: text, refreshUrl: text, scopes: textMap },
  ClientCredentialsOAuthFlow: { tokenUrl: required(text), refreshUrl: text, scopes: required(textMap) },
  AuthorizationCodeOAuthFlow: {
    authorizationUrl: required(text),
    tokenUrl: required(text),
    refreshUrl: text,
    scopes: required(textMap),
    pkceRequired: field('bool'),
  },
  HTTPAuthSecurityScheme: { description: text, scheme: required(text), bearerFormat: text },
  APIKeySecurityScheme: { description: text, location: required(text), name: required(text) },
  AgentCapabilities: {
    streaming: optionalFlag,
    pushNotifications: optionalFlag,
    extensions: field('AgentExtension', 'repeated'),
    extendedAgentCard: optionalFlag,
  },
  AgentExtension: {
    uri: text,
    description: text,
    required: field('bool'),
    params: field('google.protobuf.Struct'),
  },
  AgentProvider: { url: required(text), organization: required(text) },
  AgentInterface: {
    url: required(text),
    protocolBinding: required(text),
    tenant: text,
    protocolVersion: required(text),
  },
} satisfies Record<string, Record<string, Field>>
