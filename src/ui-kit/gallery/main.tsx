// The builders' page: every control in every state. Run `npx vite` and open /gallery.html.
import { createRoot } from 'react-dom/client'
import '../../locales/i18n'
import '../theme/tokens.css'
import '../theme/base.css'
import { KitProvider } from '../kit-provider'
import { Gallery } from './gallery'

createRoot(document.getElementById('root')!).render(
  <KitProvider>
    <Gallery />
  </KitProvider>,
)
