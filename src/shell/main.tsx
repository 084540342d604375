import '../ui-kit/theme/tokens.css'
import '../ui-kit/theme/base.css'
import { installResizeObserverBatching } from './resize-observer-batching'
import { startUp } from './start-up'
import { keepUndoInField } from './undo-in-field'

installResizeObserverBatching()
keepUndoInField()
void startUp()
