import { useState } from 'react'
import type { PermissionKind } from '../../window-bridge/onboarding.ts'
import { IS_MAC } from '../is-mac.ts'
import { type IconDrawing, icons, Spinner, SwitchTrack } from '../kit/index.ts'
import { useOnboardingController } from '../stores.ts'
import { NextButton } from './next-button.tsx'
import { listPermissions, nextRequiredPermission, type PermissionRow as Permission } from './permissions.ts'
import accessibilityPanel from './pictures/perm-accessibility-panel.png'
import privacyDialog from './pictures/perm-privacy-dialog.png'
import laptop from './pictures/tarvio-mac-mock.png'
import { StepColumns } from './step-columns.tsx'
import { PERMISSION_DISPLAY, pictureTexts, permissionsTexts as texts, wizardTexts } from './texts.ts'
import { useRefresh } from './use-refresh.ts'
import './permissions-step.css'

const kindIcons: Record<PermissionKind, IconDrawing> = {
  accessibility: icons.allowed,
  'screen-recording': icons.screen,
  automation: icons.agent,
  'secure-storage': icons.secret,
}

export function PermissionsStep() {
  const { state, refresh, completeStep } = useOnboardingController()
  const [openingKind, setOpeningKind] = useState<PermissionKind | null>(null)
  useRefresh(1_000)

  async function request(kind: PermissionKind) {
    setOpeningKind(kind)
    await tarvio.onboarding.openPermissionSettings(kind)
    await refresh()
    setOpeningKind((opening) => (opening === kind ? null : opening)) // the user may have gone on to another one
  }

  const missing = nextRequiredPermission(state.permissions)
  const pictures = IS_MAC ? (
    <>
      <img className="permissions-dialog" src={privacyDialog} alt="Privacy & Security dialog" draggable={false} />
      <img
        className="permissions-panel"
        src={accessibilityPanel}
        alt="Accessibility panel showing Tarvio"
        draggable={false}
      />
    </>
  ) : (
    <img className="permissions-laptop" src={laptop} alt={pictureTexts.laptop} draggable={false} />
  )
  return (
    <StepColumns headline={texts.headline} text={texts.text} pictures={pictures}>
      <div className="permissions">
        {listPermissions(state.permissions).map((permission) => (
          <PermissionRow
            key={permission.kind}
            permission={permission}
            busy={openingKind === permission.kind}
            onRequest={request}
          />
        ))}
      </div>
      <NextButton onClick={() => (missing ? request(missing) : completeStep('permissions'))}>
        {missing ? texts.openSettings : wizardTexts.continue}
      </NextButton>
    </StepColumns>
  )
}

type PermissionRowProps = { permission: Permission; busy: boolean; onRequest: (kind: PermissionKind) => void }

function PermissionRow({ permission: { kind, granted, lit }, busy, onRequest }: PermissionRowProps) {
  const { title, detail } = PERMISSION_DISPLAY[kind]
  const Icon = kindIcons[kind]
  const action = granted ? texts.granted : kind === 'secure-storage' ? texts.enableSecureStorage : texts.openSettings
  return (
    <button
      type="button"
      className="permission"
      data-dimmed={!granted && !lit}
      aria-pressed={granted}
      aria-description={action}
      disabled={!IS_MAC}
      aria-disabled={busy}
      onClick={() => !busy && onRequest(kind)}
    >
      <Icon size={18} />
      <span>
        <strong>{title}</strong>
        <span>{detail}</span>
      </span>
      <span className="permission-state">
        {busy ? <Spinner size={16} /> : <SwitchTrack kind="permission" on={granted} />}
      </span>
    </button>
  )
}
