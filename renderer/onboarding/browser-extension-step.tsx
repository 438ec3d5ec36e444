/*
 * Shows whether the browser extension is connected and lets the user go on either way. The
 * controller's state picks the card and what stands below it: a button that completes the step
 * when connected, otherwise a note with a way to skip and a button to reconnect. After a reconnect
 * the controller is refreshed, and the card follows from its state.
 */
import { Button, icons, StatusDot } from '../kit/index.ts'
import { useOnboardingController } from '../stores.ts'
import { NextButton } from './next-button.tsx'
import macCli from './pictures/tarvio-mac-cli.png'
import tabsPopup from './pictures/tarvio-tabs-popup.png'
import { StepColumns } from './step-columns.tsx'
import { pictureTexts, browserExtensionTexts as texts, wizardTexts } from './texts.ts'
import { useRefresh } from './use-refresh.ts'
import './browser-extension-step.css'

export function BrowserExtensionStep() {
  const { state, refresh, completeStep, skipStep } = useOnboardingController()
  useRefresh(4_000)

  // The order matters: a refresh before the attempt has ended could still read the old connection.
  // If the attempt throws, the refresh is not reached.
  async function reconnect() {
    await tarvio.onboarding.reconnectChromeExtension()
    await refresh()
  }

  // A state without any extension entry counts as not connected, so the skip is on offer from the
  // first render.
  const isConnected = state.extension?.connected === true
  const card = isConnected ? texts.connected : texts.notConnected
  return (
    <StepColumns headline={texts.headline} text={texts.text} pictures={<Pictures />}>
      <div className="extension-card" role="status">
        <icons.chrome size={26} />
        <div>
          <strong>{card.title}</strong>
          {card.text}
        </div>
        {isConnected ? <icons.check size={18} weight="bold" /> : <StatusDot state="unknown" size={8} />}
      </div>
      {isConnected ? (
        <NextButton onClick={() => completeStep('browser-extension')}>{wizardTexts.continue}</NextButton>
      ) : (
        <>
          <div className="extension-note">
            <strong>{texts.noteTitle}</strong>
            {texts.note}
            <NextButton aria-description={texts.skipLabel} onClick={() => skipStep('browser-extension')}>
              {texts.skip}
            </NextButton>
          </div>
          <Button kind="text" onClick={reconnect}>
            {texts.reconnect}
          </Button>
        </>
      )}
    </StepColumns>
  )
}

/**
 * The two pictures have texts for screen readers; the arrow between them is decoration and is
 * hidden from them.
 */
function Pictures() {
  return (
    <>
      <img className="extension-mac" src={macCli} alt={pictureTexts.laptop} draggable={false} />
      <svg className="extension-arrow" viewBox="0 0 90 130" aria-hidden="true">
        <path d="M20 4 C 74 18, 84 62, 48 118" />
        <path d="M45 102 L 46 121 L 63 111" />
      </svg>
      <img className="extension-tabs" src={tabsPopup} alt="Open tabs surfaced in Tarvio" draggable={false} />
    </>
  )
}
