import { ownMember } from './document'

/** Whether the operations of a path stand in the document itself. */
export function standsHere(document: unknown, path: string, section = 'paths'): boolean {
  const reference = ownMember(ownMember(ownMember(document, section), path), '$ref')
  return typeof reference !== 'string' || reference.startsWith('#')
}

/** Fails for a path whose operations stand in another file: nobody can change them here. */
export function checkStandsHere(document: unknown, path: string, section = 'paths'): void {
  if (!standsHere(document, path, section))
    throw new Error('This operation stands in another file. Change it there.')
}
