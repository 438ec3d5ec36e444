/**
 * The hosted sign-in kit's own pop-ups, in the wizard's colours whatever theme the app has. They cannot connect a
 * crypto wallet: that needs hundreds of packages, in whose place `overrides` in package.json put an empty one.
 */
import type { Appearance } from '@clerk/ui'
import { ui } from '@clerk/ui/no-rhc'
import { getColors } from '../state/theme.ts'
import { startClerkHitboxBridge } from './clerk-hitbox-bridge.ts'

const lightColors = getColors(false)
const hidden = { display: 'none' }

const appearance: Appearance = {
  variables: {
    colorBackground: lightColors.popoverBg,
    colorForeground: lightColors.textPrimary,
    colorMutedForeground: lightColors.textSecondary,
    colorPrimary: lightColors.accent,
    colorPrimaryForeground: lightColors.textOnAccent,
    colorNeutral: lightColors.textPrimary,
    colorInput: lightColors.inputPillBg,
    colorInputForeground: lightColors.textPrimary,
    colorDanger: lightColors.statusError,
    colorSuccess: lightColors.statusComplete,
    colorModalBackdrop: 'transparent', // as is the window: a tint would show its rectangle on the desktop
    borderRadius: '12px',
    fontFamily: 'var(--font-interface)',
  },
  elements: {
    modalBackdrop: { backdropFilter: 'blur(4px)' },
    footer: hidden,
    footerAction: hidden,
    footerPages: hidden,
    profileSectionPrimaryButton__web3Wallets: hidden,
  },
}

type PopUps = NonNullable<typeof ui.ClerkUI>

export function createThemedPopUps(...[getKit, getEnvironment, options, modules]: ConstructorParameters<PopUps>) {
  startClerkHitboxBridge(document.body)
  return new ui.ClerkUI!(getKit, getEnvironment, { ...options, appearance }, modules)
}
