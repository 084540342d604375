import { type ReactNode, useEffect, useState } from 'react'
import { forgivingStorage } from '../ui-kit/forgiving-storage'
import { Splitter, SplitterHandle, SplitterPanel } from '../ui-kit/splitter'
import { useText } from './localization'

const storageKey = 'kre-oas-sidebar-width'
const limits = { min: 200, max: 480 }
const usual = { min: 240, max: 340 }
/** Of the line between navigation and content, rounded up. */
const handleWidth = 2

interface ResizableSidebarProps {
  sidebar: ReactNode
  main: ReactNode
  /** What it needs, in pixels. */
  mainWidth: number
  rootWidth: number
  asked: number | undefined
}

/** The navigation beside the content, as wide as the reader wants it. */
export function ResizableSidebar({ sidebar, main, mainWidth, rootWidth, asked }: ResizableSidebarProps) {
  const text = useText()
  const { width, setWidth, storeWidth } = useSidebarWidth(asked, rootWidth - mainWidth - handleWidth)
  const share = (width / rootWidth) * 100
  const inPixels = ([percent]: [number, number]) => (percent * rootWidth) / 100
  return (
    <Splitter
      className="kre-oas-body"
      panels={[
        { id: 'kre-oas-sidebar', minSize: `${limits.min}px`, maxSize: `${limits.max}px` },
        { id: 'kre-oas-content' },
      ]}
      defaultSizes={[share, 100 - share]}
      sizes={[share, 100 - share]}
      onResize={(sizes) => setWidth(inPixels(sizes))}
      onResizeEnd={(sizes) => storeWidth(inPixels(sizes))}
    >
      <SplitterPanel id="kre-oas-sidebar">{sidebar}</SplitterPanel>
      <SplitterHandle id="kre-oas-sidebar:kre-oas-content" label={text('Resize panels')} />
      <SplitterPanel id="kre-oas-content">{main}</SplitterPanel>
    </Splitter>
  )
}

/** In pixels: what the host asks for, else as the reader left it, else as usual, but in the room that there is. */
function useSidebarWidth(asked: number | undefined, room: number) {
  const [chosen, setWidth] = useState(storedWidth)
  useEffect(() => {
    if (asked !== undefined && Number.isFinite(asked)) {
      setWidth(Math.min(Math.max(asked, limits.min), limits.max))
    }
  }, [asked])
  return {
    width: chosen ?? Math.min(Math.max(room, usual.min), usual.max),
    setWidth,
    storeWidth: (next: number) => forgivingStorage.setItem(storageKey, String(next)),
  }
}

function storedWidth(): number | undefined {
  const stored = Number(forgivingStorage.getItem(storageKey) ?? Number.NaN)
  return stored >= usual.min && stored <= limits.max ? stored : undefined
}
