/*
 * The icons are those of Lucide, and this is their licence:
 *
 * ISC License
 *
 * Copyright (c) 2026 Lucide Icons and Contributors
 *
 * Permission to use, copy, modify, and/or distribute this software for any
 * purpose with or without fee is hereby granted, provided that the above
 * copyright notice and this permission notice appear in all copies.
 *
 * THE SOFTWARE IS PROVIDED "AS IS" AND THE AUTHOR DISCLAIMS ALL WARRANTIES
 * WITH REGARD TO THIS SOFTWARE INCLUDING ALL IMPLIED WARRANTIES OF
 * MERCHANTABILITY AND FITNESS. IN NO EVENT SHALL THE AUTHOR BE LIABLE FOR
 * ANY SPECIAL, DIRECT, INDIRECT, OR CONSEQUENTIAL DAMAGES OR ANY DAMAGES
 * WHATSOEVER RESULTING FROM LOSS OF USE, DATA OR PROFITS, WHETHER IN AN
 * ACTION OF CONTRACT, NEGLIGENCE OR OTHER TORTIOUS ACTION, ARISING OUT OF
 * OR IN CONNECTION WITH THE USE OR PERFORMANCE OF THIS SOFTWARE.
 *
 * ---
 *
 * The following Lucide icons are derived from the Feather project:
 *
 * airplay, alert-circle, alert-octagon, alert-triangle, aperture, arrow-down-circle, arrow-down-left, arrow-down-right, arrow-down, arrow-left-circle, arrow-left, arrow-right-circle, arrow-right, arrow-up-circle, arrow-up-left, arrow-up-right, arrow-up, at-sign, calendar, cast, check, chevron-down, chevron-left, chevron-right, chevron-up, chevrons-down, chevrons-left, chevrons-right, chevrons-up, circle, clipboard, clock, code, columns, command, compass, corner-down-left, corner-down-right, corner-left-down, corner-left-up, corner-right-down, corner-right-up, corner-up-left, corner-up-right, crosshair, database, divide-circle, divide-square, dollar-sign, download, external-link, feather, frown, hash, headphones, help-circle, info, italic, key, layout, life-buoy, link-2, link, loader, lock, log-in, log-out, maximize, meh, minimize, minimize-2, minus-circle, minus-square, minus, monitor, moon, more-horizontal, more-vertical, move, music, navigation-2, navigation, octagon, pause-circle, percent, plus-circle, plus-square, plus, power, radio, rss, search, server, share, shopping-bag, sidebar, smartphone, smile, square, table-2, tablet, target, terminal, trash-2, trash, triangle, tv, type, upload, x-circle, x-octagon, x-square, x, zoom-in, zoom-out
 *
 * The MIT License (MIT) (for the icons listed above)
 *
 * Copyright (c) 2013-present Cole Bemis
 *
 * Permission is hereby granted, free of charge, to any person obtaining a copy
 * of this software and associated documentation files (the "Software"), to deal
 * in the Software without restriction, including without limitation the rights
 * to use, copy, modify, merge, publish, distribute, sublicense, and/or sell
 * copies of the Software, and to permit persons to whom the Software is
 * furnished to do so, subject to the following conditions:
 *
 * The above copyright notice and this permission notice shall be included in all
 * copies or substantial portions of the Software.
 *
 * THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR
 * IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY,
 * FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE
 * AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER
 * LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM,
 * OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE
 * SOFTWARE.
 */

import { type ComponentProps, cloneElement, type ReactElement } from 'react'
import { classNames } from './class-names'

/**
 * `size` sets both width and height, since the drawing is square. A `width` or `height` given as
 * well wins, because the other props are spread after it.
 */
interface IconProps extends ComponentProps<'svg'> {
  size?: number
}

/**
 * A plain function component, so an icon can be passed around as a value and rendered by whoever
 * receives it.
 */
export type Icon = (props: IconProps) => ReactElement

/** A text is the path of a pen; other shapes are elements. */
function icon(name: string, ...shapes: (string | ReactElement)[]): Icon {
  // Runs once per icon, when the module loads, and each render reuses these elements. The index
  // will do as key because the list never changes. Elements are cloned only to receive that key.
  const drawn = shapes.map((shape, index) =>
    typeof shape === 'string' ? <path key={index} d={shape} /> : cloneElement(shape, { key: index }),
  )
  // Without a label the drawing is hidden from screen readers: `!label` is true, whereas with a
  // label it turns into undefined and the attribute is left out. An empty label counts as none.
  // `rest` comes last, so a caller can replace the stroke, the fill or the role, but `className`
  // is taken out before and joined with the icon's own. Children are drawn over the shapes, in the
  // same 24 by 24 units. At the usual size of 16, a stroke of 1.75 units is 1.75 × 16 / 24, or
  // about 1.17 pixels wide.
  return ({ size = 16, className, 'aria-label': label, children, ...rest }) => (
    <svg
      role="img"
      aria-label={label}
      aria-hidden={!label || undefined}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.75}
      strokeLinecap="round"
      strokeLinejoin="round"
      className={classNames(`kr-icon kr-icon-${name}`, className)}
      {...rest}
    >
      {drawn}
      {children}
    </svg>
  )
}

/**
 * One stroke from right to left: from (22,12) it falls to y 21.82, climbs to 2.18 and comes back
 * to y 12 at the left edge. The arcs of radius .25 blunt both peaks.
 */
export const Activity = icon(
  'activity',
  'M22 12h-2.48a2 2 0 0 0-1.93 1.46l-2.35 8.36a.25.25 0 0 1-.48 0L9.24 2.18a.25.25 0 0 0-.48 0l-2.35 8.36A2 2 0 0 1 4.49 12H2',
)
/**
 * The bar ends at y 8, and the two short strokes at x 14 and 18 run from the frame at y 4 down to
 * it.
 */
export const AppWindow = icon(
  'app-window',
  <rect x="2" y="4" width="20" height="16" rx="2" />,
  'M14 4v4',
  'M18 4v4',
  'M2 8h20',
)
/**
 * A small `m` at the start of a path is still an absolute point, as in many paths below. The head
 * goes (19,12), (12,19), (5,12), and its tip is where the shaft ends: 5 + 14 = 19.
 */
export const ArrowDown = icon('arrow-down', 'M12 5v14', 'm19 12-7 7-7-7')
/**
 * The tip stops at y 17, which leaves 4 units to the line at 21. `ArrowUpToLine` is the same
 * drawing mirrored at y 12.
 */
export const ArrowDownToLine = icon('arrow-down-to-line', 'M12 17V3', 'm6 11 6 6 6-6', 'M19 21H5')
export const ArrowLeft = icon('arrow-left', 'm12 19-7-7 7-7', 'M19 12H5')
/**
 * The lower arrow is the upper one turned by half around the middle: the tip at (4,7) becomes the
 * one at (20,17).
 */
export const ArrowLeftRight = icon(
  'arrow-left-right',
  'M8 3 4 7l4 4',
  'M4 7h16',
  'm16 21 4-4-4-4',
  'M20 17H4',
)
export const ArrowRight = icon('arrow-right', 'M5 12h14', 'm12 5 7 7-7 7')
export const ArrowUp = icon('arrow-up', 'm5 12 7-7 7 7', 'M12 19V5')
/**
 * The head is a right angle with its corner at (17,7), and the diagonal ends in that corner.
 */
export const ArrowUpRight = icon('arrow-up-right', 'M7 7h10v10', 'M7 17 17 7')
export const ArrowUpToLine = icon('arrow-up-to-line', 'M5 3h14', 'm18 13-6-6-6 6', 'M12 7v14')
/**
 * Three strokes of length 14 that cross at the middle, 60 degrees apart. The slanted ones span
 * 12.125 by 7, and the root of 147 + 49 is 14 again.
 */
export const Asterisk = icon('asterisk', 'M12 5v14', 'm18.065 8.496-12.125 7', 'm5.94 8.504 12.125 7')
/**
 * The tail ends at (18,20), which is 6 across and 8 down from the middle and so lies on the circle
 * of radius 10 that its large arc follows.
 */
export const AtSign = icon(
  'at-sign',
  <circle cx="12" cy="12" r="4" />,
  'M16 8v5a3 3 0 0 0 6 0v-1a10 10 0 1 0-4 8',
)
/**
 * The slash starts and ends on the circle: 10 / √2 is 7.071, and 12 − 7.071 = 4.929.
 */
export const Ban = icon('ban', <circle cx="12" cy="12" r="10" />, 'M4.929 4.929 19.07 19.071')
/**
 * One stroke draws three joined blocks: it starts with the divider at x 10, follows the outline
 * and finishes with the divider at y 14. The loose block keeps 4 units away from both.
 */
export const Blocks = icon(
  'blocks',
  'M10 22V7a1 1 0 0 0-1-1H4a2 2 0 0 0-2 2v12a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-5a1 1 0 0 0-1-1H2',
  <rect x="14" y="2" width="8" height="8" rx="1" />,
)
/**
 * The pages meet at (12,5) and (12,21), which are the two ends of the spine. A change to one path
 * needs the same in the other.
 */
export const BookOpen = icon(
  'book-open',
  'M12 5v16',
  'M20.001 19A2 2 0 0 0 22 17V5a2 2 0 0 0-1.999-2L16 3.002A5 5 0 0 0 12 5a5 5 0 0 0-4-2H4a2 2 0 0 0-2 2v12a2 2 0 0 0 1.999 2H8a5 5 0 0 1 4 2 5 5 0 0 1 4-2z',
)
/**
 * The outline is that of `BookOpen`. The text lines are mirrored at x 12: 16 to 18 on the right, 6
 * to 8 on the left.
 */
export const BookOpenText = icon(
  'book-open-text',
  'M12 5v16',
  'M16 13h2',
  'M16 9h2',
  'M20.001 19A2 2 0 0 0 22 17V5a2 2 0 0 0-1.999-2L16 3.002A5 5 0 0 0 12 5a5 5 0 0 0-4-2H4a2 2 0 0 0-2 2v12a2 2 0 0 0 1.999 2H8a5 5 0 0 1 4 2 5 5 0 0 1 4-2z',
  'M6 13h2',
  'M6 9h2',
)
/**
 * The head spans y 8 to 20, so its middle is 14: the ears lie at that height, and the eyes run
 * from 13 to 15 around it.
 */
export const Bot = icon(
  'bot',
  'M12 8V4H8',
  <rect width="16" height="12" x="4" y="8" rx="2" />,
  'M2 14h2',
  'M20 14h2',
  'M15 13v2',
  'M9 13v2',
)
/**
 * The three inner edges of the cube meet in the middle: 3.3 + 8.7 = 12 across and 7 + 5 = 12 down.
 */
export const Box = icon(
  'box',
  'M21 8a2 2 0 0 0-1-1.73l-7-4a2 2 0 0 0-2 0l-7 4A2 2 0 0 0 3 8v8a2 2 0 0 0 1 1.73l7 4a2 2 0 0 0 2 0l7-4A2 2 0 0 0 21 16Z',
  'm3.3 7 8.7 5 8.7-5',
  'M12 22V12',
)
export const Braces = icon(
  'braces',
  'M8 3H7a2 2 0 0 0-2 2v5a2 2 0 0 1-2 2 2 2 0 0 1 2 2v5c0 1.1.9 2 2 2h1',
  'M16 21h1a2 2 0 0 0 2-2v-5c0-1.1.9-2 2-2a2 2 0 0 1-2-2V5a2 2 0 0 0-2-2h-1',
)
/**
 * The lower body is an arc of radius 6 that begins at y 14, so it reaches down to 20, where the
 * middle line starts.
 */
export const Bug = icon(
  'bug',
  'M12 20v-9',
  'M14 7a4 4 0 0 1 4 4v3a6 6 0 0 1-12 0v-3a4 4 0 0 1 4-4z',
  'M14.12 3.88 16 2',
  'M21 21a4 4 0 0 0-3.81-4',
  'M21 5a4 4 0 0 1-3.55 3.97',
  'M22 13h-4',
  'M3 21a4 4 0 0 1 3.81-4',
  'M3 5a4 4 0 0 0 3.55 3.97',
  'M6 13H2',
  'm8 2 1.88 1.88',
  'M9 7.13V6a3 3 0 1 1 6 0v1.13',
)
/**
 * The cord's bends ask for a radius of 1 over a distance of 7. SVG enlarges a radius that is too
 * small to reach, so they come out as half circles of radius 3.5.
 */
export const Cable = icon(
  'cable',
  'M17 19a1 1 0 0 1-1-1v-2a2 2 0 0 1 2-2h2a2 2 0 0 1 2 2v2a1 1 0 0 1-1 1z',
  'M17 21v-2',
  'M19 14V6.5a1 1 0 0 0-7 0v11a1 1 0 0 1-7 0V10',
  'M21 21v-2',
  'M3 5V3',
  'M4 10a2 2 0 0 1-2-2V6a1 1 0 0 1 1-1h4a1 1 0 0 1 1 1v2a2 2 0 0 1-2 2z',
  'M7 5V3',
)
export const Check = icon('check', 'M20 6 9 17l-5-5')
/**
 * The four single chevrons are one shape in quarter turns around the middle. This one goes (6,9),
 * (12,15), (18,9).
 */
export const ChevronDown = icon('chevron-down', 'm6 9 6 6 6-6')
export const ChevronLeft = icon('chevron-left', 'm15 18-6-6 6-6')
export const ChevronRight = icon('chevron-right', 'm9 18 6-6-6-6')
export const ChevronUp = icon('chevron-up', 'm18 15-6-6-6 6')
/**
 * The tips face each other at y 15 and 9. In `ChevronsUpDown` they point away from each other, at
 * y 20 and 4.
 */
export const ChevronsDownUp = icon('chevrons-down-up', 'm7 20 5-5 5 5', 'm7 4 5 5 5-5')
export const ChevronsUpDown = icon('chevrons-up-down', 'm7 15 5 5 5-5', 'm7 9 5-5 5 5')
/**
 * The second line is only .01 long: its round caps make it a dot as wide as the stroke. Other
 * icons get their dots from `h.01` in the same way, and would lose their shape with flat caps.
 */
export const CircleAlert = icon(
  'circle-alert',
  <circle cx="12" cy="12" r="10" />,
  <line x1="12" x2="12" y1="8" y2="12" />,
  <line x1="12" x2="12.01" y1="16" y2="16" />,
)
export const CircleCheck = icon('circle-check', <circle cx="12" cy="12" r="10" />, 'm16 9-5.5 5.5L8 12')
/**
 * The stroke reaches .875 to either side, so the inner circle of radius 1 is covered from .125 to
 * 1.875 and looks like a filled dot, though nothing fills it.
 */
export const CircleDot = icon(
  'circle-dot',
  <circle cx="12" cy="12" r="1" />,
  <circle cx="12" cy="12" r="10" />,
)
/**
 * The hook ends at (12,13), and the dot follows 4 units below it.
 */
export const CircleHelp = icon(
  'circle-help',
  <circle cx="12" cy="12" r="10" />,
  'M9 9.5a3 2.5 0 0 1 6 0c0 2-2 2-3 3.5',
  'M12 17h.01',
)
export const CircleMinus = icon('circle-minus', <circle cx="12" cy="12" r="10" />, 'M8 12h8')
export const CircleStop = icon(
  'circle-stop',
  <circle cx="12" cy="12" r="10" />,
  <rect x="9" y="9" width="6" height="6" rx="1" />,
)
export const CircleX = icon('circle-x', <circle cx="12" cy="12" r="10" />, 'm15 9-6 6', 'm9 9 6 6')
/**
 * The board's right edge is missing between y 10 and 18, and the arrow goes in through that gap,
 * with its tip at (12,14).
 */
export const ClipboardCopy = icon(
  'clipboard-copy',
  'm15 11-3 3 3 3',
  'M16 4h2a2 2 0 0 1 2 2v4',
  'M20 14h-8',
  'M8 4H6a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-2',
  <rect x="8" y="2" width="8" height="4" rx="1" />,
)
/**
 * Here the arrow leaves the board: it runs from x 12 to 20. The right edge stops at y 8.37 and
 * goes on at 19.63 to keep clear of it.
 */
export const ClipboardPaste = icon(
  'clipboard-paste',
  'M12 14h8',
  'M16 4h2a2 2 0 0 1 2 2v2.37',
  'm17 17 3-3-3-3',
  'M8 4H6a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-.37',
  <rect x="8" y="2" width="8" height="4" rx="1" />,
)
/**
 * The outline is in two pieces with gaps where the slash passes. One unbroken cloud would run into
 * it, as no shape covers another here.
 */
export const CloudOff = icon(
  'cloud-off',
  'M10.94 5.274A7 7 0 0 1 15.71 10h1.79a4.5 4.5 0 0 1 4.222 6.057',
  'M18.796 18.81A4.5 4.5 0 0 1 17.5 19H9A7 7 0 0 1 5.79 5.78',
  'm2 2 20 20',
)
export const Code = icon('code', 'm16 18 6-6-6-6', 'm8 6-6 6 6 6')
export const CodeXml = icon('code-xml', 'm18 16 4-4-4-4', 'm6 8-4 4 4 4', 'm14.5 4-5 16')
/**
 * Twelve strokes start 10 units from the middle, one every 30 degrees: (17,20.66) is 5 across and
 * 8.66 down. Nine stop at the circle of radius 8, and three go on to the hub of radius 2.
 */
export const Cog = icon(
  'cog',
  'M11 10.27 7 3.34',
  'm11 13.73-4 6.93',
  'M12 22v-2',
  'M12 2v2',
  'M14 12h8',
  'm17 20.66-1-1.73',
  'm17 3.34-1 1.73',
  'M2 12h2',
  'm20.66 17-1.73-1',
  'm20.66 7-1.73 1',
  'm3.34 17 1.73-1',
  'm3.34 7 1.73 1',
  <circle cx="12" cy="12" r="2" />,
  <circle cx="12" cy="12" r="8" />,
)
export const Columns2 = icon('columns-2', <rect width="18" height="18" x="3" y="3" rx="2" />, 'M12 3v18')
/**
 * Four diamonds with rounded corners, in the order right, left, bottom, top.
 */
export const Component = icon(
  'component',
  'M15.536 11.293a1 1 0 0 0 0 1.414l2.376 2.377a1 1 0 0 0 1.414 0l2.377-2.377a1 1 0 0 0 0-1.414l-2.377-2.377a1 1 0 0 0-1.414 0z',
  'M2.297 11.293a1 1 0 0 0 0 1.414l2.377 2.377a1 1 0 0 0 1.414 0l2.377-2.377a1 1 0 0 0 0-1.414L6.088 8.916a1 1 0 0 0-1.414 0z',
  'M8.916 17.912a1 1 0 0 0 0 1.415l2.377 2.376a1 1 0 0 0 1.414 0l2.377-2.376a1 1 0 0 0 0-1.415l-2.377-2.376a1 1 0 0 0-1.414 0z',
  'M8.916 4.674a1 1 0 0 0 0 1.414l2.377 2.376a1 1 0 0 0 1.414 0l2.377-2.376a1 1 0 0 0 0-1.414l-2.377-2.377a1 1 0 0 0-1.414 0z',
)
/**
 * Of the sheet behind, only the part beside the front one is drawn. Shapes have no fill, so a
 * whole one would show through.
 */
export const Copy = icon(
  'copy',
  <rect width="14" height="14" x="8" y="8" rx="2" ry="2" />,
  'M4 16c-1.1 0-2-.9-2-2V4c0-1.1.9-2 2-2h10c1.1 0 2 .9 2 2',
)
/**
 * The bottom and the middle ring are lower halves of the ellipse on top, 9 by 3. The bottom one
 * starts at y 19 and so reaches down to 22.
 */
export const Database = icon(
  'database',
  <ellipse cx="12" cy="5" rx="9" ry="3" />,
  'M3 5v14a9 3 0 0 0 18 0V5',
  'M3 12a9 3 0 0 0 18 0',
)
export const Dot = icon('dot', <circle cx="12" cy="12" r="1" />)
/**
 * The tray is the same path as in `Upload`; only the arrow is turned over.
 */
export const Download = icon(
  'download',
  'M12 15V3',
  'M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4',
  'm7 10 5 5 5-5',
)
export const Ellipsis = icon(
  'ellipsis',
  <circle cx="12" cy="12" r="1" />,
  <circle cx="19" cy="12" r="1" />,
  <circle cx="5" cy="12" r="1" />,
)
/**
 * The box is open at its upper right, so that the arrow can leave through the corner to (21,3).
 */
export const ExternalLink = icon(
  'external-link',
  'M15 3h6v6',
  'M10 14 21 3',
  'M18 13v6a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2h6',
)
export const Eye = icon(
  'eye',
  'M2.062 12.348a1 1 0 0 1 0-.696 10.75 10.75 0 0 1 19.876 0 1 1 0 0 1 0 .696 10.75 10.75 0 0 1-19.876 0',
  <circle cx="12" cy="12" r="3" />,
)
export const EyeOff = icon(
  'eye-off',
  'M10.733 5.076a10.744 10.744 0 0 1 11.205 6.575 1 1 0 0 1 0 .696 10.8 10.8 0 0 1-1.444 2.49',
  'M14.084 14.158a3 3 0 0 1-4.242-4.242',
  'M17.479 17.499a10.75 10.75 0 0 1-15.417-5.151 1 1 0 0 1 0-.696 10.75 10.75 0 0 1 4.446-5.143',
  'm2 2 20 20',
)
/**
 * The three bars stand on y 18 and are 1, 6 and 3 units high.
 */
export const FileChartColumn = icon(
  'file-chart-column',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'M8 18v-1',
  'M12 18v-6',
  'M16 18v-3',
)
/**
 * The outline stops at (20,14) and starts at (10.5,22), which frees the lower right corner for the
 * tick.
 */
export const FileCheck2 = icon(
  'file-check-2',
  'M10.5 22H6a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.706.706l3.588 3.588A2.4 2.4 0 0 1 20 8v6',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'm14 20 2 2 4-4',
)
export const FileCode = icon(
  'file-code',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'M10 12.5 8 15l2 2.5',
  'm14 12.5 2 2.5-2 2.5',
)
/**
 * The outline leaves out the lower left, from (4,12.15) to (14.65,22), and the brackets stand
 * there.
 */
export const FileCode2 = icon(
  'file-code-2',
  'M4 12.15V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.706.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2h-3.35',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'm5 16-3 3 3 3',
  'm9 22 3-3-3-3',
)
/**
 * The shaft ends at y 12 + 6 = 18, wait for the head's tip at the same point; `FileUp` has its tip
 * at y 12 instead.
 */
export const FileDown = icon(
  'file-down',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'M12 18v-6',
  'm9 15 3 3 3-3',
)
/**
 * A constant named File would hide the browser's own class of that name in each module that
 * imports it. The style class is still `kr-icon-file`.
 */
export const FileIcon = icon(
  'file',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M14 2v5a1 1 0 0 0 1 1h5',
)
/**
 * The left edge is missing between y 11 and 19, and the arrow at y 15 goes in through the middle
 * of that gap.
 */
export const FileInput = icon(
  'file-input',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'M4 11V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.706.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2v-1',
  'M4 15h8',
  'm9 18 3-3-3-3',
)
export const FileJson = icon(
  'file-json',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'M10 12a1 1 0 0 0-1 1v1a1 1 0 0 1-1 1 1 1 0 0 1 1 1v1a1 1 0 0 0 1 1',
  'M14 18a1 1 0 0 0 1-1v-1a1 1 0 0 1 1-1 1 1 0 0 1-1-1v-1a1 1 0 0 0-1-1',
)
/**
 * The plus has its middle at (17,19) with arms of 3 units, in the corner that the outline leaves
 * open.
 */
export const FilePlus2 = icon(
  'file-plus-2',
  'M11.35 22H6a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.706.706l3.588 3.588A2.4 2.4 0 0 1 20 8v5.35',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'M14 19h6',
  'M17 16v6',
)
/**
 * The handle starts 1.8 across and 1.8 down from the middle of the lens, about 2.55 away and thus
 * just at its rim of 2.5.
 */
export const FileSearch = icon(
  'file-search',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M14 2v5a1 1 0 0 0 1 1h5',
  <circle cx="11.5" cy="14.5" r="2.5" />,
  'M13.3 16.3 15 18',
)
export const FileText = icon(
  'file-text',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'M10 9H8',
  'M16 13H8',
  'M16 17H8',
)
export const FileUp = icon(
  'file-up',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'M12 12v6',
  'm15 15-3-3-3 3',
)
/**
 * It has no line for the folded corner, unlike `FileText`. The mark takes the middle, from y 9 to
 * 17.
 */
export const FileWarning = icon(
  'file-warning',
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
  'M12 9v4',
  'M12 17h.01',
)
export const FileX2 = icon(
  'file-x2',
  'M11 22H6a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.706.706l3.588 3.588A2.4 2.4 0 0 1 20 8v5',
  'M14 2v5a1 1 0 0 0 1 1h5',
  'm15 17 5 5',
  'm20 17-5 5',
)
export const Flag = icon(
  'flag',
  'M4 22V4a1 1 0 0 1 .4-.8A6 6 0 0 1 8 2c3 0 5 2 7.333 2q2 0 3.067-.8A1 1 0 0 1 20 4v10a1 1 0 0 1-.4.8A6 6 0 0 1 16 16c-3 0-5-2-8-2a6 6 0 0 0-4 1.528',
)
/**
 * The level of the liquid is centred: it starts at 6.453 and ends at 6.453 + 11.094 = 17.547, and
 * both together make 24.
 */
export const FlaskConical = icon(
  'flask-conical',
  'M14 2v6a2 2 0 0 0 .245.96l5.51 10.08A2 2 0 0 1 18 22H6a2 2 0 0 1-1.755-2.96l5.51-10.08A2 2 0 0 0 10 8V2',
  'M6.453 15h11.094',
  'M8.5 2h7',
)
/**
 * Both arrows point at the dashed line on y 12 and stop 4 units short of it. Its dashes are 2 long
 * with gaps of 4.
 */
export const FoldVertical = icon(
  'fold-vertical',
  'M10 12H8',
  'M12 22v-6',
  'M12 8V2',
  'm15 19-3-3-3 3',
  'm15 5-3 3-3-3',
  'M16 12h-2',
  'M22 12h-2',
  'M4 12H2',
)
export const Folder = icon(
  'folder',
  'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
)
export const FolderClosed = icon(
  'folder-closed',
  'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
  'M2 10h20',
)
/**
 * The folder's body spans y 6 to 20, so the brackets are centred on 13 and not on 12. The plus of
 * `FolderPlus` is as well.
 */
export const FolderCode = icon(
  'folder-code',
  'M10 10.5 8 13l2 2.5',
  'm14 10.5 2 2.5-2 2.5',
  'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2z',
)
/**
 * The arrow comes in at y 13, where the left edge is left out from 9 to 17.
 */
export const FolderInput = icon(
  'folder-input',
  'M2 13h8',
  'M2 9V5a2 2 0 0 1 2-2h3.9a2 2 0 0 1 1.69.9l.81 1.2a2 2 0 0 0 1.67.9H20a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2v-1',
  'm7 16 3-3-3-3',
)
export const FolderOpen = icon(
  'folder-open',
  'm6 14 1.5-2.9A2 2 0 0 1 9.24 10H20a2 2 0 0 1 1.94 2.5l-1.54 6a2 2 0 0 1-1.95 1.5H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h3.9a2 2 0 0 1 1.69.9l.81 1.2a2 2 0 0 0 1.67.9H18a2 2 0 0 1 2 2v2',
)
export const FolderPlus = icon(
  'folder-plus',
  'M12 10v6',
  'M9 13h6',
  'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
)
/**
 * The handle ends 2.1 across and down from the middle of the lens, which is 2.97 away: at the rim
 * of radius 3.
 */
export const FolderSearch = icon(
  'folder-search',
  'M10.7 20H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h3.9a2 2 0 0 1 1.69.9l.81 1.2a2 2 0 0 0 1.67.9H20a2 2 0 0 1 2 2v4.1',
  'm21 21-1.9-1.9',
  <circle cx="17" cy="17" r="3" />,
)
/**
 * Each line ends at the edge of a circle: one at y 18 − 3 = 15, the other at 6 + 3 = 9.
 */
export const GitCompare = icon(
  'git-compare',
  <circle cx="18" cy="18" r="3" />,
  <circle cx="6" cy="6" r="3" />,
  'M13 6h3a2 2 0 0 1 2 2v7',
  'M11 18H8a2 2 0 0 1-2-2V9',
)
export const GitCompareArrows = icon(
  'git-compare-arrows',
  <circle cx="5" cy="6" r="3" />,
  'M12 6h5a2 2 0 0 1 2 2v7',
  'm15 9-3-3 3-3',
  <circle cx="19" cy="18" r="3" />,
  'M12 18H7a2 2 0 0 1-2-2V9',
  'm9 15 3 3-3 3',
)
/**
 * Further numbers after an arc are another arc, so one command draws both meridians. With radius
 * 14.5 over a height of 20 each bulges by 4, to x 8 and x 16.
 */
export const Globe = icon(
  'globe',
  <circle cx="12" cy="12" r="10" />,
  'M12 2a14.5 14.5 0 0 0 0 20 14.5 14.5 0 0 0 0-20',
  'M2 12h20',
)
export const GripVertical = icon(
  'grip-vertical',
  <circle cx="9" cy="12" r="1" />,
  <circle cx="9" cy="5" r="1" />,
  <circle cx="9" cy="19" r="1" />,
  <circle cx="15" cy="12" r="1" />,
  <circle cx="15" cy="5" r="1" />,
  <circle cx="15" cy="19" r="1" />,
)
export const HardDrive = icon(
  'hard-drive',
  'M10 16h.01',
  'M2.212 11.577a2 2 0 0 0-.212.896V18a2 2 0 0 0 2 2h16a2 2 0 0 0 2-2v-5.527a2 2 0 0 0-.212-.896L18.55 5.11A2 2 0 0 0 16.76 4H7.24a2 2 0 0 0-1.79 1.11z',
  'M21.946 12.013H2.054',
  'M6 16h.01',
)
export const House = icon(
  'house',
  'M15 21v-8a1 1 0 0 0-1-1h-4a1 1 0 0 0-1 1v8',
  'M3 10a2 2 0 0 1 .709-1.528l7-6a2 2 0 0 1 2.582 0l7 6A2 2 0 0 1 21 10v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
)
/**
 * In a module that imports this, `Image` is the icon and no longer the browser's constructor,
 * which is then reached as `window.Image`.
 */
export const Image = icon(
  'image',
  <rect width="18" height="18" x="3" y="3" rx="2" ry="2" />,
  <circle cx="9" cy="9" r="2" />,
  'm21 15-3.086-3.086a2 2 0 0 0-2.828 0L6 21',
)
export const Inbox = icon(
  'inbox',
  <polyline points="22 12 16 12 14 15 10 15 8 12 2 12" />,
  'M5.45 5.11 2 12v6a2 2 0 0 0 2 2h16a2 2 0 0 0 2-2v-6l-3.45-6.89A2 2 0 0 0 16.76 4H7.24a2 2 0 0 0-1.79 1.11',
)
/**
 * The mark of `CircleAlert` upside down: the dot is at y 8 and the stem runs from 12 to 16.
 */
export const Info = icon('info', <circle cx="12" cy="12" r="10" />, 'M12 16v-4', 'M12 8h.01')
/**
 * The small circle has its own fill, as it would otherwise inherit `none` from the drawing. It
 * follows the text colour like the strokes, and with these it reaches .5 + .875 = 1.375 from its
 * middle.
 */
export const KeyRound = icon(
  'key-round',
  'M2.586 17.414A2 2 0 0 0 2 18.828V21a1 1 0 0 0 1 1h3a1 1 0 0 0 1-1v-1a1 1 0 0 1 1-1h1a1 1 0 0 0 1-1v-1a1 1 0 0 1 1-1h.172a2 2 0 0 0 1.414-.586l.814-.814a6.5 6.5 0 1 0-4-4z',
  <circle cx="16.5" cy="7.5" r=".5" fill="currentColor" />,
)
/**
 * The dots are keys: four at y 8 and three at y 12, set off by 2 units. The long stroke at y 16 is
 * the space bar.
 */
export const Keyboard = icon(
  'keyboard',
  'M10 8h.01',
  'M12 12h.01',
  'M14 8h.01',
  'M16 12h.01',
  'M18 8h.01',
  'M6 8h.01',
  'M7 16h10',
  'M8 12h.01',
  <rect width="20" height="16" x="2" y="4" rx="2" />,
)
/**
 * The crossbar of the letter fits its legs exactly: at y 18 they are 6 units below the top and so
 * 3 to either side of x 17, which gives 14 to 20.
 */
export const Languages = icon(
  'languages',
  'm5 8 6 6',
  'm4 14 6-6 2-3',
  'M2 5h12',
  'M7 2h1',
  'm22 22-5-10-5 10',
  'M14 18h6',
)
export const Laptop = icon(
  'laptop',
  'M18 5a2 2 0 0 1 2 2v8.526a2 2 0 0 0 .212.897l1.068 2.127a1 1 0 0 1-.9 1.45H3.62a1 1 0 0 1-.9-1.45l1.068-2.127A2 2 0 0 0 4 15.526V7a2 2 0 0 1 2-2z',
  'M20.054 15.987H3.946',
)
/**
 * The halves end at x 9 and 15, and the bar from 8 to 16 bridges the gap between them.
 */
export const Link2 = icon(
  'link-2',
  'M9 17H7A5 5 0 0 1 7 7h2',
  'M15 7h2a5 5 0 1 1 0 10h-2',
  <line x1="8" x2="16" y1="12" y2="12" />,
)
export const List = icon('list', 'M3 5h.01', 'M3 12h.01', 'M3 19h.01', 'M8 5h13', 'M8 12h13', 'M8 19h13')
export const ListChecks = icon(
  'list-checks',
  'M13 5h8',
  'M13 12h8',
  'M13 19h8',
  'm3 17 2 2 4-4',
  'm3 7 2 2 4-4',
)
/**
 * The last line stops at x 9, and the arrow that comes down the right side points at its end from
 * x 13.
 */
export const ListEnd = icon(
  'list-end',
  'M16 5H3',
  'M16 12H3',
  'M9 19H3',
  'm16 16-3 3 3 3',
  'M21 5v12a2 2 0 0 1-2 2h-6',
)
/**
 * The trunk at x 3 bends into the last row, and a second path branches off it at y 10 for the
 * middle one. Both rows start at x 13, the parent at 8.
 */
export const ListTree = icon(
  'list-tree',
  'M8 5h13',
  'M13 12h8',
  'M13 19h8',
  'M3 10a2 2 0 0 0 2 2h3',
  'M3 5v12a2 2 0 0 0 2 2h3',
)
export const ListX = icon('list-x', 'M16 5H3', 'M11 12H3', 'M16 19H3', 'm15.5 9.5 5 5', 'm20.5 9.5-5 5')
/**
 * The four ticks run from the edge inwards to the circle: 12 − 7 = 5.
 */
export const LocateFixed = icon(
  'locate-fixed',
  <line x1="2" x2="5" y1="12" y2="12" />,
  <line x1="19" x2="22" y1="12" y2="12" />,
  <line x1="12" x2="12" y1="2" y2="5" />,
  <line x1="12" x2="12" y1="19" y2="22" />,
  <circle cx="12" cy="12" r="7" />,
  <circle cx="12" cy="12" r="3" />,
)
export const Lock = icon(
  'lock',
  <rect width="18" height="11" x="3" y="11" rx="2" ry="2" />,
  'M7 11V7a5 5 0 0 1 10 0v4',
)
/**
 * Differs from `Lock` only in the shackle, which stops in the air at (16.9,6) and doesn't come
 * down to the body.
 */
export const LockOpen = icon(
  'lock-open',
  <rect width="18" height="11" x="3" y="11" rx="2" ry="2" />,
  'M7 11V7a5 5 0 0 1 9.9-1',
)
export const LogOut = icon('log-out', 'm16 17 5-5-5-5', 'M21 12H9', 'M9 21H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h4')
export const Menu = icon('menu', 'M4 5h16', 'M4 12h16', 'M4 19h16')
export const MessageSquare = icon(
  'message-square',
  'M22 17a2 2 0 0 1-2 2H6.828a2 2 0 0 0-1.414.586l-2.202 2.202A.71.71 0 0 1 2 21.286V5a2 2 0 0 1 2-2h16a2 2 0 0 1 2 2z',
)
export const MessageSquareDashed = icon(
  'message-square-dashed',
  'M14 3h2',
  'M16 19h-2',
  'M2 12v-2',
  'M2 16v5.286a.71.71 0 0 0 1.212.502l1.149-1.149',
  'M20 19a2 2 0 0 0 2-2v-1',
  'M22 10v2',
  'M22 6V5a2 2 0 0 0-2-2',
  'M4 3a2 2 0 0 0-2 2v1',
  'M8 19h2',
  'M8 3h2',
)
/**
 * The bubble is that of `MessageSquare`. Without its tail it spans y 3 to 19, so the plus is
 * centred on 11.
 */
export const MessageSquarePlus = icon(
  'message-square-plus',
  'M22 17a2 2 0 0 1-2 2H6.828a2 2 0 0 0-1.414.586l-2.202 2.202A.71.71 0 0 1 2 21.286V5a2 2 0 0 1 2-2h16a2 2 0 0 1 2 2z',
  'M12 8v6',
  'M9 11h6',
)
export const MessagesSquare = icon(
  'messages-square',
  'M16 10a2 2 0 0 1-2 2H6.828a2 2 0 0 0-1.414.586l-2.202 2.202A.71.71 0 0 1 2 14.286V4a2 2 0 0 1 2-2h10a2 2 0 0 1 2 2z',
  'M20 9a2 2 0 0 1 2 2v10.286a.71.71 0 0 1-1.212.502l-2.202-2.202A2 2 0 0 0 17.172 19H10a2 2 0 0 1-2-2v-1',
)
/**
 * A corner radius of 3 is half the width of 6, which makes both ends of the capsule round. The
 * holder's arc has its lowest point at 12 + 7 = 19, where the stand begins.
 */
export const Mic = icon(
  'mic',
  'M12 19v3',
  'M19 10v2a7 7 0 0 1-14 0v-2',
  <rect x="9" y="2" width="6" height="13" rx="3" />,
)
export const Minus = icon('minus', 'M5 12h14')
export const MonitorDown = icon(
  'monitor-down',
  'M12 13V7',
  'm15 10-3 3-3-3',
  <rect width="20" height="14" x="2" y="3" rx="2" />,
  'M12 17v4',
  'M8 21h8',
)
export const Moon = icon(
  'moon',
  'M20.985 12.486a9 9 0 1 1-9.473-9.472c.405-.022.617.46.402.803a6 6 0 0 0 8.268 8.268c.344-.215.825-.004.803.401',
)
export const MousePointer2 = icon(
  'mouse-pointer-2',
  'M13.97 15.76a3 3 0 0 1 1.8-1.8l5.71-2.08a1 1 0 0 0-.1-1.8l-17-7a1 1 0 0 0-1.3 1.3l7 17a1 1 0 0 0 1.86-.04z',
)
export const OctagonX = icon(
  'octagon-x',
  'm15 9-6 6',
  'M2.586 16.726A2 2 0 0 1 2 15.312V8.688a2 2 0 0 1 .586-1.414l4.688-4.688A2 2 0 0 1 8.688 2h6.624a2 2 0 0 1 1.414.586l4.688 4.688A2 2 0 0 1 22 8.688v6.624a2 2 0 0 1-.586 1.414l-4.688 4.688a2 2 0 0 1-1.414.586H8.688a2 2 0 0 1-1.414-.586z',
  'm9 9 6 6',
)
export const Palette = icon(
  'palette',
  'M12 22a1 1 0 0 1 0-20 10 9 0 0 1 10 9 5 5 0 0 1-5 5h-2.25a1.75 1.75 0 0 0-1.4 2.8l.3.4a1.75 1.75 0 0 1-1.4 2.8z',
  <circle cx="13.5" cy="6.5" r=".5" fill="currentColor" />,
  <circle cx="17.5" cy="10.5" r=".5" fill="currentColor" />,
  <circle cx="6.5" cy="12.5" r=".5" fill="currentColor" />,
  <circle cx="8.5" cy="7.5" r=".5" fill="currentColor" />,
)
/**
 * The chevron points to the divider at x 9, towards the panel. In `PanelLeftOpen` it points away
 * from it.
 */
export const PanelLeftClose = icon(
  'panel-left-close',
  <rect width="18" height="18" x="3" y="3" rx="2" />,
  'M9 3v18',
  'm16 15-3-3 3-3',
)
export const PanelLeftOpen = icon(
  'panel-left-open',
  <rect width="18" height="18" x="3" y="3" rx="2" />,
  'M9 3v18',
  'm14 9 3 3-3 3',
)
export const PanelRightOpen = icon(
  'panel-right-open',
  <rect width="18" height="18" x="3" y="3" rx="2" />,
  'M15 3v18',
  'm10 15-3-3 3-3',
)
export const Paperclip = icon(
  'paperclip',
  'm16 6-8.414 8.586a2 2 0 0 0 2.829 2.829l8.414-8.586a4 4 0 1 0-5.657-5.657l-8.379 8.551a6 6 0 1 0 8.485 8.485l8.379-8.551',
)
export const Pause = icon(
  'pause',
  <rect x="14" y="3" width="5" height="18" rx="1" />,
  <rect x="5" y="3" width="5" height="18" rx="1" />,
)
/**
 * The pencil is the same path in `Pencil`, `PencilLine` and `PencilRuler`, so a change to its
 * shape belongs in all four.
 */
export const PenLine = icon(
  'pen-line',
  'M13 21h8',
  'M21.174 6.812a1 1 0 0 0-3.986-3.987L3.842 16.174a2 2 0 0 0-.5.83l-1.321 4.352a.5.5 0 0 0 .623.622l4.353-1.32a2 2 0 0 0 .83-.497z',
)
export const Pencil = icon(
  'pencil',
  'M21.174 6.812a1 1 0 0 0-3.986-3.987L3.842 16.174a2 2 0 0 0-.5.83l-1.321 4.352a.5.5 0 0 0 .623.622l4.353-1.32a2 2 0 0 0 .83-.497z',
  'm15 5 4 4',
)
export const PencilLine = icon(
  'pencil-line',
  'M13 21h8',
  'm15 5 4 4',
  'M21.174 6.812a1 1 0 0 0-3.986-3.987L3.842 16.174a2 2 0 0 0-.5.83l-1.321 4.352a.5.5 0 0 0 .623.622l4.353-1.32a2 2 0 0 0 .83-.497z',
)
export const PencilRuler = icon(
  'pencil-ruler',
  'M13 7 8.7 2.7a2.41 2.41 0 0 0-3.4 0L2.7 5.3a2.41 2.41 0 0 0 0 3.4L7 13',
  'm8 6 2-2',
  'm18 16 2-2',
  'm17 11 4.3 4.3c.94.94.94 2.46 0 3.4l-2.6 2.6c-.94.94-2.46.94-3.4 0L11 17',
  'M21.174 6.812a1 1 0 0 0-3.986-3.987L3.842 16.174a2 2 0 0 0-.5.83l-1.321 4.352a.5.5 0 0 0 .623.622l4.353-1.32a2 2 0 0 0 .83-.497z',
  'm15 5 4 4',
)
export const Pin = icon(
  'pin',
  'M12 17v5',
  'M9 10.76a2 2 0 0 1-1.11 1.79l-1.78.9A2 2 0 0 0 5 15.24V16a1 1 0 0 0 1 1h12a1 1 0 0 0 1-1v-.76a2 2 0 0 0-1.11-1.79l-1.78-.9A2 2 0 0 1 15 10.76V7a1 1 0 0 1 1-1 2 2 0 0 0 0-4H8a2 2 0 0 0 0 4 1 1 0 0 1 1 1z',
)
export const PinOff = icon(
  'pin-off',
  'M12 17v5',
  'M15 9.34V7a1 1 0 0 1 1-1 2 2 0 0 0 0-4H7.89',
  'm2 2 20 20',
  'M9 9v1.76a2 2 0 0 1-1.11 1.79l-1.78.9A2 2 0 0 0 5 15.24V16a1 1 0 0 0 1 1h11',
)
export const Play = icon(
  'play',
  'M5 5a2 2 0 0 1 3.008-1.728l11.997 6.998a2 2 0 0 1 .003 3.458l-12 7A2 2 0 0 1 5 19z',
)
export const Plus = icon('plus', 'M5 12h14', 'M12 5v14')
export const Quote = icon(
  'quote',
  'M16 3a2 2 0 0 0-2 2v6a2 2 0 0 0 2 2 1 1 0 0 1 1 1v1a2 2 0 0 1-2 2 1 1 0 0 0-1 1v2a1 1 0 0 0 1 1 6 6 0 0 0 6-6V5a2 2 0 0 0-2-2z',
  'M5 3a2 2 0 0 0-2 2v6a2 2 0 0 0 2 2 1 1 0 0 1 1 1v1a2 2 0 0 1-2 2 1 1 0 0 0-1 1v2a1 1 0 0 0 1 1 6 6 0 0 0 6-6V5a2 2 0 0 0-2-2z',
)
/**
 * The arcs are quarter circles around the middle with radii 6 and 10: (19.075,4.933) is about 7.07
 * away both ways, and 7.07 × √2 is 10.
 */
export const Radio = icon(
  'radio',
  'M16.247 7.761a6 6 0 0 1 0 8.478',
  'M19.075 4.933a10 10 0 0 1 0 14.134',
  'M4.925 19.067a10 10 0 0 1 0-14.134',
  'M7.753 16.239a6 6 0 0 1 0-8.478',
  <circle cx="12" cy="12" r="2" />,
)
/**
 * The second arrow is the first one turned by half: its corner at (21,3) becomes the one at
 * (3,21).
 */
export const RefreshCw = icon(
  'refresh-cw',
  'M3 12a9 9 0 0 1 9-9 9.75 9.75 0 0 1 6.74 2.74L21 8',
  'M21 3v5h-5',
  'M21 12a9 9 0 0 1-9 9 9.75 9.75 0 0 1-6.74-2.74L3 16',
  'M8 16H3v5',
)
export const Repeat = icon(
  'repeat',
  'm17 2 4 4-4 4',
  'M3 11v-1a4 4 0 0 1 4-4h14',
  'm7 22-4-4 4-4',
  'M21 13v1a4 4 0 0 1-4 4H3',
)
export const Repeat2 = icon(
  'repeat-2',
  'm2 9 3-3 3 3',
  'M13 18H7a2 2 0 0 1-2-2V6',
  'm22 15-3 3-3-3',
  'M11 6h6a2 2 0 0 1 2 2v10',
)
export const RotateCcw = icon('rotate-ccw', 'M3 12a9 9 0 1 0 9-9 9.75 9.75 0 0 0-6.74 2.74L3 8', 'M3 3v5h5')
export const RotateCw = icon('rotate-cw', 'M21 12a9 9 0 1 1-9-9c2.52 0 4.93 1 6.74 2.74L21 8', 'M21 3v5h-5')
/**
 * The path leaves the upper circle at x 6 + 3 = 9 and reaches the lower one at 18 − 3 = 15. Its
 * bends are enlarged to a radius of 3.5, as in `Cable`.
 */
export const Route = icon(
  'route',
  'M9 5h8.5a1 1 0 0 1 0 7h-11a1 1 0 0 0 0 7H15',
  <circle cx="18" cy="19" r="3" />,
  <circle cx="6" cy="5" r="3" />,
)
export const Rows2 = icon('rows-2', <rect width="18" height="18" x="3" y="3" rx="2" />, 'M3 12h18')
export const Save = icon(
  'save',
  'M15.2 3a2 2 0 0 1 1.4.6l3.8 3.8a2 2 0 0 1 .6 1.4V19a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2z',
  'M17 21v-7a1 1 0 0 0-1-1H8a1 1 0 0 0-1 1v7',
  'M7 3v4a1 1 0 0 0 1 1h7',
)
export const ScanSearch = icon(
  'scan-search',
  'M3 7V5a2 2 0 0 1 2-2h2',
  'M17 3h2a2 2 0 0 1 2 2v2',
  'M21 17v2a2 2 0 0 1-2 2h-2',
  'M7 21H5a2 2 0 0 1-2-2v-2',
  <circle cx="12" cy="12" r="3" />,
  'm16 16-1.9-1.9',
)
export const ScrollText = icon(
  'scroll-text',
  'M15 12h-5',
  'M15 8h-5',
  'M19 17V5a2 2 0 0 0-2-2H4',
  'M8 21h12a2 2 0 0 0 2-2v-1a1 1 0 0 0-1-1H11a1 1 0 0 0-1 1v1a2 2 0 1 1-4 0V5a2 2 0 1 0-4 0v2a1 1 0 0 0 1 1h3',
)
/**
 * The handle ends 5.66 across and down from the middle of the lens, and 5.66 × √2 is 8, its
 * radius: it touches the rim and doesn't enter.
 */
export const Search = icon('search', 'm21 21-4.34-4.34', <circle cx="11" cy="11" r="8" />)
export const SearchCode = icon(
  'search-code',
  'm13 13.5 2-2.5-2-2.5',
  'm21 21-4.3-4.3',
  'M9 8.5 7 11l2 2.5',
  <circle cx="11" cy="11" r="8" />,
)
/**
 * The outline is `MousePointer2` mirrored at x 12: 13.97 there and 10.03 here make 24. The
 * diagonal is added.
 */
export const Send = icon(
  'send',
  'M10.03 15.76a3 3 0 0 0-1.8-1.8l-5.71-2.08a1 1 0 0 1 .1-1.8l17-7a1 1 0 0 1 1.3 1.3l-7 17a1 1 0 0 1-1.86-.04z',
  'M20.7 3.3 9.34 14.66',
)
export const Server = icon(
  'server',
  <rect width="20" height="8" x="2" y="2" rx="2" ry="2" />,
  <rect width="20" height="8" x="2" y="14" rx="2" ry="2" />,
  <line x1="6" x2="6.01" y1="6" y2="6" />,
  <line x1="6" x2="6.01" y1="18" y2="18" />,
)
export const Settings = icon(
  'settings',
  'M9.671 4.136a2.34 2.34 0 0 1 4.659 0 2.34 2.34 0 0 0 3.319 1.915 2.34 2.34 0 0 1 2.33 4.033 2.34 2.34 0 0 0 0 3.831 2.34 2.34 0 0 1-2.33 4.033 2.34 2.34 0 0 0-3.319 1.915 2.34 2.34 0 0 1-4.659 0 2.34 2.34 0 0 0-3.32-1.915 2.34 2.34 0 0 1-2.33-4.033 2.34 2.34 0 0 0 0-3.831A2.34 2.34 0 0 1 6.35 6.051a2.34 2.34 0 0 0 3.319-1.915',
  <circle cx="12" cy="12" r="3" />,
)
/**
 * Each line stops at the rim of its knob: 17 − 3 = 14 in the lower row and 7 + 3 = 10 in the
 * upper.
 */
export const Settings2 = icon(
  'settings-2',
  'M14 17H5',
  'M19 7h-9',
  <circle cx="17" cy="17" r="3" />,
  <circle cx="7" cy="7" r="3" />,
)
export const ShieldCheck = icon(
  'shield-check',
  'M20 13c0 5-3.5 7.5-7.66 8.95a1 1 0 0 1-.67-.01C7.5 20.5 4 18 4 13V6a1 1 0 0 1 1-1c2 0 4.5-1.2 6.24-2.72a1.17 1.17 0 0 1 1.52 0C14.51 3.81 17 5 19 5a1 1 0 0 1 1 1z',
  'm9 12 2 2 4-4',
)
/**
 * The shield is that of `ShieldCheck`, and the question mark consists of the same two paths as in
 * `CircleHelp`.
 */
export const ShieldQuestion = icon(
  'shield-question',
  'M20 13c0 5-3.5 7.5-7.66 8.95a1 1 0 0 1-.67-.01C7.5 20.5 4 18 4 13V6a1 1 0 0 1 1-1c2 0 4.5-1.2 6.24-2.72a1.17 1.17 0 0 1 1.52 0C14.51 3.81 17 5 19 5a1 1 0 0 1 1 1z',
  'M9 9.5a3 2.5 0 0 1 6 0c0 2-2 2-3 3.5',
  'M12 17h.01',
)
/**
 * Each of the three rows has a gap of 4 units with a knob at one end of it: in the first the line
 * stops at x 10, and the knob stands at 14.
 */
export const SlidersHorizontal = icon(
  'sliders-horizontal',
  'M10 5H3',
  'M12 19H3',
  'M14 3v4',
  'M16 17v4',
  'M21 12h-9',
  'M21 19h-5',
  'M21 5h-7',
  'M8 10v4',
  'M8 12H3',
)
export const Sparkles = icon(
  'sparkles',
  'M11.017 2.814a1 1 0 0 1 1.966 0l1.051 5.558a2 2 0 0 0 1.594 1.594l5.558 1.051a1 1 0 0 1 0 1.966l-5.558 1.051a2 2 0 0 0-1.594 1.594l-1.051 5.558a1 1 0 0 1-1.966 0l-1.051-5.558a2 2 0 0 0-1.594-1.594l-5.558-1.051a1 1 0 0 1 0-1.966l5.558-1.051a2 2 0 0 0 1.594-1.594z',
  'M20 2v4',
  'M22 4h-4',
  <circle cx="4" cy="20" r="2" />,
)
export const Square = icon('square', <rect width="18" height="18" x="3" y="3" rx="2" />)
export const SquareArrowOutUpRight = icon(
  'square-arrow-out-up-right',
  'M21 13v6a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h6',
  'm21 3-9 9',
  'M15 3h6v6',
)
export const SquareArrowRight = icon(
  'square-arrow-right',
  <rect width="18" height="18" x="3" y="3" rx="2" />,
  'M8 12h8',
  'm12 16 4-4-4-4',
)
export const SquareCode = icon(
  'square-code',
  'm10 9-3 3 3 3',
  'm14 15 3-3-3-3',
  <rect x="3" y="3" width="18" height="18" rx="2" />,
)
export const SquareTerminal = icon(
  'square-terminal',
  'm7 11 2-2-2-2',
  'M11 13h4',
  <rect width="18" height="18" x="3" y="3" rx="2" ry="2" />,
)
/**
 * All rays run from 10 to 8 units from the middle. For the slanted ones 10 / √2 gives the 4.93,
 * and 1.41 each way is a length of 2.
 */
export const Sun = icon(
  'sun',
  <circle cx="12" cy="12" r="4" />,
  'M12 2v2',
  'M12 20v2',
  'm4.93 4.93 1.41 1.41',
  'm17.66 17.66 1.41 1.41',
  'M2 12h2',
  'M20 12h2',
  'm6.34 17.66-1.41 1.41',
  'm19.07 4.93-1.41 1.41',
)
export const Table2 = icon(
  'table-2',
  'M3 9h18',
  'M9 3v18',
  <rect x="3" y="3" width="18" height="18" rx="2" />,
)
export const Target = icon(
  'target',
  <circle cx="12" cy="12" r="10" />,
  <circle cx="12" cy="12" r="6" />,
  <circle cx="12" cy="12" r="2" />,
)
/**
 * The box is left open between x 5 and 13, so that the cursor at x 9 stands free.
 */
export const TextCursorInput = icon(
  'text-cursor-input',
  'M12 20h-1a2 2 0 0 1-2-2 2 2 0 0 1-2 2H6',
  'M13 8h7a2 2 0 0 1 2 2v4a2 2 0 0 1-2 2h-7',
  'M5 16H4a2 2 0 0 1-2-2v-4a2 2 0 0 1 2-2h1',
  'M6 4h1a2 2 0 0 1 2 2 2 2 0 0 1 2-2h1',
  'M9 6v12',
)
export const Trash2 = icon(
  'trash-2',
  'M10 11v6',
  'M14 11v6',
  'M19 6v14a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2V6',
  'M3 6h18',
  'M8 6V4a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v2',
)
export const TriangleAlert = icon(
  'triangle-alert',
  'm21.73 18-8-14a2 2 0 0 0-3.48 0l-8 14A2 2 0 0 0 4 21h16a2 2 0 0 0 1.73-3',
  'M12 9v4',
  'M12 17h.01',
)
export const Undo2 = icon(
  'undo-2',
  'M9 14 4 9l5-5',
  'M4 9h10.5a5.5 5.5 0 0 1 5.5 5.5 5.5 5.5 0 0 1-5.5 5.5H11',
)
export const Upload = icon('upload', 'M12 3v12', 'm17 8-5-5-5 5', 'M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4')
/**
 * Of the second person only the right side is drawn. The arc from y 3.128 to 10.872 is centred on
 * 7, level with the head in front.
 */
export const Users = icon(
  'users',
  'M16 21v-2a4 4 0 0 0-4-4H6a4 4 0 0 0-4 4v2',
  'M16 3.128a4 4 0 0 1 0 7.744',
  'M22 21v-2a4 4 0 0 0-3-3.87',
  <circle cx="9" cy="7" r="4" />,
)
export const Variable = icon(
  'variable',
  'M8 21s-4-3-4-9 4-9 4-9',
  'M16 3s4 3 4 9-4 9-4 9',
  <line x1="15" x2="9" y1="9" y2="15" />,
  <line x1="9" x2="15" y1="9" y2="15" />,
)
/**
 * The slanted links touch the circles at 45 degrees: 2 / √2 is 1.414, so the first starts at (12 −
 * 1.414, 4 + 1.414).
 */
export const Waypoints = icon(
  'waypoints',
  'm10.586 5.414-5.172 5.172',
  'm18.586 13.414-5.172 5.172',
  'M6 12h12',
  <circle cx="12" cy="20" r="2" />,
  <circle cx="12" cy="4" r="2" />,
  <circle cx="20" cy="12" r="2" />,
  <circle cx="4" cy="12" r="2" />,
)
export const Webhook = icon(
  'webhook',
  'M18 16.98h-5.99c-1.1 0-1.95.94-2.48 1.9A4 4 0 0 1 2 17c.01-.7.2-1.4.57-2',
  'm6 17 3.13-5.78c.53-.97.1-2.18-.5-3.1a4 4 0 1 1 6.89-4.06',
  'm12 6 3.13 5.73C15.66 12.7 16.9 13 18 13a4 4 0 0 1 0 8',
)
/**
 * The link leaves the first box at the middle of its lower edge, (7,11), and enters the second at
 * the middle of its left one, (13,17).
 */
export const Workflow = icon(
  'workflow',
  <rect width="8" height="8" x="3" y="3" rx="2" />,
  'M7 11v4a2 2 0 0 0 2 2h4',
  <rect width="8" height="8" x="13" y="13" rx="2" />,
)
export const Wrench = icon(
  'wrench',
  'M14.7 6.3a1 1 0 0 0 0 1.4l1.6 1.6a1 1 0 0 0 1.4 0l3.106-3.105c.32-.322.863-.22.983.218a6 6 0 0 1-8.259 7.057l-7.91 7.91a1 1 0 0 1-2.999-3l7.91-7.91a6 6 0 0 1 7.057-8.259c.438.12.54.662.219.984z',
)
export const X = icon('x', 'M18 6 6 18', 'm6 6 12 12')
/**
 * The lower half is the upper one turned by half around the middle: (15.914,4) has its counterpart
 * at (8.086,20).
 */
export const Zap = icon(
  'zap',
  'M15.914 4a1.5 1.5 0 0 0-2.474-1.561l-9 9A1.5 1.5 0 0 0 5.5 14h4.002a.5.5 0 0 1 .471.666L8.086 20a1.5 1.5 0 0 0 2.475 1.56l9-9A1.5 1.5 0 0 0 18.5 10h-3.997a.5.5 0 0 1-.472-.667z',
)
