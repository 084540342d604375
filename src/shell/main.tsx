/*
 * Prepares the window, then shows either the documentation or the whole application, depending on
 * the address.
 */
import '../ui-kit/theme/tokens.css'
import '../ui-kit/theme/base.css'
import { documentationPath } from '../bridge/cloud/publication'
import { keepEnterInPlace } from './enter-in-place'
import { installResizeObserverBatching } from './resize-observer-batching'
import { startUp } from './start-up'
import { keepUndoInField } from './undo-in-field'

// Only observers constructed after this call are batched, so it precedes the views.
installResizeObserverBatching()
keepUndoInField()
keepEnterInPlace()
if (location.pathname === documentationPath)
  void import('../reference/local-page/show-documentation').then((page) => page.showDocumentation())
else void startUp()
