import type { VariableScope } from '../../request/model/variables'

export interface EnvironmentSection {
  key: string
  /** Of the variables that stand in it. */
  scope: VariableScope
  /** Text keys. */
  label: string
  hint: string
  add: string
}

/** How the variables are grouped that belong to no environment of the user's. */
export const ENVIRONMENT_SECTIONS: readonly EnvironmentSection[] = [
  {
    key: 'globals',
    scope: 'globals',
    label: 'environment.globalLabel',
    hint: 'environment.globalHint',
    add: 'environment.globalAdd',
  },
  {
    key: 'collection',
    scope: 'collection',
    label: 'environment.collectionLabel',
    hint: 'environment.collectionHint',
    add: 'environment.collectionAdd',
  },
  {
    key: 'local',
    scope: 'local',
    label: 'environment.localLabel',
    hint: 'environment.localHint',
    add: 'environment.localAdd',
  },
  {
    key: 'unassigned',
    scope: 'environment',
    label: 'environment.unassignedLabel',
    hint: 'environment.unassignedHint',
    add: 'environment.addVar',
  },
]
