import { ownMember } from './document'

/** Fails for a path whose operations stand in another file: nobody can change them here. */
export function checkStandsHere(document: unknown, path: string, section = 'paths'): void {
  const reference = ownMember(ownMember(ownMember(document, section), path), '$ref')
  if (typeof reference === 'string' && !reference.startsWith('#'))
    throw new Error('This operation stands in another file. Change it there.')
}
