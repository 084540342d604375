import { Hammer } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { DesktopTitleBar } from '../platform/title-bar/desktop-title-bar'
import { EmptyState } from '../ui-kit/empty-state'

/** Holds the place of the code review until it is built. */
export function QualityPage({ sidebar }: { sidebar: ReactNode }) {
  const { t } = useTranslation()
  return (
    <div style={{ display: 'flex', flexDirection: 'column', height: '100%' }}>
      <DesktopTitleBar title={t('quality.title')} />
      <div style={{ display: 'flex', flex: 1, minHeight: 0 }}>
        {sidebar}
        <main style={{ flex: 1, display: 'grid', placeItems: 'center' }}>
          <EmptyState
            icon={<Hammer />}
            title="The code review is still being built"
            description="Here you will review the changes of a local project."
          />
        </main>
      </div>
    </div>
  )
}
