/** The address of a gRPC server as a URL; a scheme in front of it means nothing. */
export const grpcUrl = (address: string, isSecure: boolean): string =>
  `${isSecure ? 'https' : 'http'}://${address.trim().replace(/^[a-z]+:\/\//i, '')}`
