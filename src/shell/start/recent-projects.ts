import { isRecord } from '../../base/record'

export interface RecentProject {
  path: string
  /** When it was last chosen. */
  time: number
}

/** The code review keeps this list, newest first. */
export function readRecentProjects(): RecentProject[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem('quality.recentProjects') ?? '[]')
    return Array.isArray(stored) ? stored.filter(isProject).slice(0, 10) : []
  } catch {
    return []
  }
}

const isProject = (entry: unknown): entry is RecentProject =>
  isRecord(entry) && typeof entry.path === 'string' && typeof entry.time === 'number'
