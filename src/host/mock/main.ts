import { lendMocks } from './mock-line'
import { Mocks } from './mocks'

// The program of the process in which mocks run. It ends with whoever started it.
lendMocks(process, new Mocks(() => void (process.connected && process.send!({ isChanged: true }))))
process.on('disconnect', () => process.exit())
