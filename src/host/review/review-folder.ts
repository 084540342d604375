import { createHash } from 'node:crypto'
import { join } from 'node:path'

/** Where we keep what belongs to the review of a project: its own folder stays as it is. */
export const reviewFolder = (home: string, root: string): string =>
  join(home, 'reviews', createHash('sha256').update(root).digest('hex').slice(0, 32))
