import { create } from 'zustand'
import { modelActions } from './quality/model-actions'
import { projectActions } from './quality/project-actions'
import { initial, type QualityStore } from './quality/quality-state'
import { verificationActions } from './quality/verification-actions'

/** The local project under review, and what is known of its quality. */
export const useQualityStore = create<QualityStore>()((set, get) => ({
  ...initial,
  ...projectActions({ set, get }),
  ...modelActions({ set, get }),
  ...verificationActions({ set, get }),
}))
