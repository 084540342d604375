/*
 * Frames a page that shows one scene, with a choice of scene and of theme above it. The caller
 * holds the scene and renders it as children; a choice here is only reported through the callback.
 * The theme comes from the shared store and is written to the root element.
 */
import { type ReactNode, useLayoutEffect } from 'react'
import { KitProvider } from '../kit-provider'
import { SegmentedControl } from '../segmented-control'
import '../theme/base.css'
import { useThemeStore } from '../theme/theme-store'
import '../theme/tokens.css'
import './scene-page.css'

export interface ScenePageProps {
  /**
   * Each name is both value and label of its segment, so no two may be equal.
   */
  scenes: readonly string[]
  scene: string
  onSceneChange: (scene: string) => void
  children: ReactNode
}

/** The frame of the builders' pages: one scene at a time, in either theme. */
export function ScenePage({ scenes, scene, onSceneChange, children }: ScenePageProps) {
  // The control shows the theme in force, not the stored preference, and offers just light and
  // dark.
  const { currentTheme, setTheme } = useThemeStore()
  useLayoutEffect(() => {
    document.documentElement.dataset.theme = currentTheme
  }, [currentTheme])
  return (
    <KitProvider>
      <div className="scene-page">
        <nav>
          <SegmentedControl
            ariaLabel="Scene"
            value={scene}
            onValueChange={onSceneChange}
            options={scenes.map((name) => ({ value: name, label: name }))}
          />
          <SegmentedControl
            ariaLabel="Theme"
            value={currentTheme}
            onValueChange={(theme) => setTheme(theme as typeof currentTheme)}
            options={['light', 'dark'].map((name) => ({ value: name, label: name }))}
          />
        </nav>
        <main>{children}</main>
      </div>
    </KitProvider>
  )
}
