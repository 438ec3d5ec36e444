/** How the app's two windows look before their page does. Apart from them, since the first is begun before they are loaded. */
import type { WindowLook } from '../../desktop/desktop-shell.ts'

export const OVERLAY_LOOK: WindowLook = { title: 'Tarvio', background: '#00000000' }
export const ONBOARDING_LOOK: WindowLook = { title: 'Tarvio', background: '#F5F3EF' }
