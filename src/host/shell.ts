import type { EditingKey, WindowState, ZoomStep } from '../bridge/services/desktop'
import type { TransportOptions } from '../request/model/transport-options'

/** A page of the web where somebody signs in. */
export interface SignInPage {
  url: string
  /** Where it sends its user on to. */
  callback: string
  network: TransportOptions
}

/** What the host needs of the program that shows its windows. */
export interface Shell {
  /** Opens an http or https address in the user's browser, or shows it in the page. False when nobody saw it. */
  openExternal(url: string): Promise<boolean>
  /** Opens a file or folder with the system's default application. */
  openPath(path: string): Promise<boolean>
  /** Shows a file in the system's file manager. */
  revealPath(path: string): Promise<boolean>
  windowState(): Promise<WindowState>
  minimize(): Promise<void>
  toggleMaximize(): Promise<void>
  toggleFullscreen(): Promise<void>
  zoom(step: ZoomStep): Promise<void>
  /** Together with Ctrl. */
  press(key: EditingKey): Promise<void>
  /** Closes the window after it has written what was pending, and with the last window the program. */
  close(): Promise<void>
  /**
   * Shows it in a window of its own until it is sent on. Answers the address with which it arrives there, or null when
   * the user closes the window.
   */
  signIn(page: SignInPage, stopped: AbortSignal): Promise<string | null>
  /** Real paths of the files that a window keeps under a ticket; "" where none is known. */
  filePaths(ticket: string, count: number): Promise<string[]>
}
