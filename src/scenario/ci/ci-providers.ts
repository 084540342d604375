import type { CiProvider } from '../../platform/panels/ci-guide-store'
import github from './configurations/api-tests.yml?raw'
import gitlab from './configurations/gitlab-ci.yml?raw'
import jenkins from './configurations/Jenkinsfile?raw'

export interface CiProviderTemplate {
  /** The system's own name. */
  label: string
  /** Where the file belongs in the user's repository. */
  fileName: string
  config: string
}

/** What each system runs: the test program, for the document at the top of the repository. */
export const ciProviders: Record<CiProvider, CiProviderTemplate> = {
  github: { label: 'GitHub Actions', fileName: '.github/workflows/api-tests.yml', config: github },
  gitlab: { label: 'GitLab CI', fileName: '.gitlab-ci.yml', config: gitlab },
  jenkins: { label: 'Jenkins', fileName: 'Jenkinsfile', config: jenkins },
}
