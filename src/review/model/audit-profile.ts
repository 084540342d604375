import type { ProjectFile } from './records'

/** What a model should know of a project before it judges any of its files. */
export interface AuditProfile {
  languages: string[]
  frameworkHints: string[]
  execution: string
  auditPolicy: string[]
}

const manifests =
  /(?:^|\/)(?:package\.json|pyproject\.toml|Cargo\.toml|go\.mod|pom\.xml|build\.gradle|Gemfile|mix\.exs|pytest\.ini)$/
const namedFrameworks = [
  ...['vitest', 'jest', 'mocha', 'pytest', 'unittest', 'junit', 'testng', 'rspec', 'exunit'],
]
const shownOfManifest = 4000

const auditPolicy = [
  'Trace external input to database, shell, path, template and network sinks; name a concrete reachable source and sink.',
  'Check authorization boundaries, tenant isolation, secret exposure, unsafe deserialization, server-side request forgery and path traversal.',
  'Check cancellation, retries, time-outs, ownership, clean-up, error propagation, nullability, concurrent updates and idempotency.',
  'For performance, name unbounded memory or work, repeated input and output, N+1 calls, blocking in hot loops, and complexity with the relevant input size. Invent no benchmarks.',
  'Judge tests by their assertions, edge cases, failure paths, concurrency, fixture isolation and mocks, not by the number of files.',
  'A repair task states evidence, path and line, the minimal behavior to restore, compatibility constraints and a reproducible validation plan. Never modify business code.',
]

export function auditProfile(files: readonly ProjectFile[]): AuditProfile {
  const sources = files
    .filter(({ path }) => manifests.test(path))
    .map(({ content }) => content.slice(0, shownOfManifest))
    .join('\n')
  const lower = sources.toLowerCase()
  const usesNode =
    /node\s+--test/.test(sources) ||
    files.some(({ test, content }) => test && /(["'])node:test\1/.test(content))
  return {
    languages: [...new Set(files.map(({ path }) => path.slice(path.lastIndexOf('.') + 1)))],
    frameworkHints: [
      ...namedFrameworks.filter((name) => lower.includes(name)),
      ...(usesNode ? ['node:test'] : []),
      ...(files.some(({ path }) => path.endsWith('_test.go')) ? ['go test'] : []),
      ...(files.some(({ path, content }) => path.endsWith('.rs') && content.includes('#[test]'))
        ? ['rust test']
        : []),
    ],
    execution: 'Source inspection only: no tests, builds, dependencies or project commands were executed.',
    auditPolicy,
  }
}
