/*
 * Lays out the welcome in two halves, the greeting with the way on and a picture of the app on
 * paper. It holds no state: whether the user signs in, continues or opens the app is settled
 * within WelcomeContinue.
 */
import { Still } from '../kit/index.ts'
import wordmark from './pictures/calyxo-wordmark.png'
import logo from './pictures/tarvio-logo-large.png'
import macMock from './pictures/tarvio-mac-mock.png'
import { StepHeadline } from './step-headline.tsx'
import { pictureTexts, welcomeTexts as texts } from './texts.ts'
import { WelcomeContinue } from './welcome-continue.tsx'
import './welcome-step.css'

/** The first screen, and the one to which a sign-out leads back. */
export function WelcomeStep() {
  // Brings its own main element, since StepShell, which has one for the other steps, is not used
  // here. Within that shell there would be two.
  return (
    <main className="welcome">
      <section>
        <div className="welcome-greeting">
          <img src={logo} alt="Tarvio" draggable={false} />
          <StepHeadline>{texts.headline}</StepHeadline>
          <p>{texts.line}</p>
          <Still>
            <WelcomeContinue />
          </Still>
        </div>
        <Still className="welcome-foot">
          <div>
            <span>{texts.maker}</span>
            <img src={wordmark} alt="Calyxo" draggable={false} />
          </div>
          <small>{texts.terms}</small>
        </Still>
      </section>
      <section className="paper welcome-pictures">
        <img src={macMock} alt={pictureTexts.laptop} draggable={false} />
        <p>{texts.tagline}</p>
      </section>
    </main>
  )
}
