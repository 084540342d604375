const secretName = /password|passphrase|secret|token|api[_-]?key|authorization|cookie/i

/** Whether what goes by this name is a secret, whatever else is said of it. */
export const isSecretName = (name: string): boolean => secretName.test(name)
