import { isRecord } from '../base/record'
import { forgivingStorage } from '../ui-kit/forgiving-storage'
import type { ReviewScope } from './model/records'

export interface RecentProject {
  path: string
  /** When it was last chosen. */
  time: number
}

const storageKey = 'quality.recentProjects'
const mostProjects = 10

/** The code review keeps this list, newest first. */
export function readRecentProjects(): RecentProject[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isProject).slice(0, mostProjects) : []
  } catch {
    return []
  }
}

const isProject = (entry: unknown): entry is RecentProject =>
  isRecord(entry) && typeof entry.path === 'string' && typeof entry.time === 'number'

/** Puts a project at the top of the list. */
export function noteRecentProject(path: string): void {
  const others = readRecentProjects().filter((project) => project.path !== path)
  const projects: RecentProject[] = [{ path, time: Date.now() }, ...others].slice(0, mostProjects)
  try {
    localStorage.setItem(storageKey, JSON.stringify(projects))
  } catch {
    // Storage is full or switched off: the project opens all the same.
  }
}

const scopeKey = (root: string) => `quality.reviewScope:${root}`

/** What the code of a project was compared with last. */
export const reviewScopeOf = (root: string): ReviewScope =>
  forgivingStorage.getItem(scopeKey(root)) === 'git' ? 'git' : 'round'

export const noteReviewScope = (root: string, scope: ReviewScope): void =>
  forgivingStorage.setItem(scopeKey(root), scope)
