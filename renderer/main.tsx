import { createRoot } from 'react-dom/client'
import './state/theme.ts' // before anything is drawn, so that a light page never flashes dark

const root = createRoot(document.getElementById('root')!)

if (import.meta.env.DEV && new URLSearchParams(location.search).get('window') === 'kit-gallery') {
  const { KitGallery } = await import('./kit/gallery.tsx')
  root.render(<KitGallery />)
} else {
  root.render(<main />)
}
