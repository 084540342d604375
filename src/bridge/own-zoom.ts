/**
 * How much larger the window shows the page than its browser knows. One that began zoomed is drawn so by the browser
 * itself, which then misplaces nothing; what its user changes since, it isn't told (desktop/window-zoom.ts).
 */
export const zoomSinceStart = (): number =>
  Math.round((window.outerWidth / window.innerWidth / zoomAtStart) * 100) / 100 || 1

let zoomAtStart = 1

export function beginZoomed(factor: number): void {
  zoomAtStart = factor
}
