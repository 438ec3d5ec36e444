import { ConfirmDialog } from '../kit/index.ts'
import { openings } from '../state/session/orb-building.ts'
import { useSessionStore } from '../stores.ts'

/** Before an orb is installed that reaches further than its own panel. */
export function OrbQuestion() {
  const question = useSessionStore(({ orbQuestions }) => orbQuestions[0])
  const { answerOrbQuestion } = useSessionStore.getState()
  if (!question) return null
  return (
    <ConfirmDialog
      open
      title={`Install ${question.manifest.name}?`}
      verb="Install"
      onConfirm={() => answerOrbQuestion(true)}
      onCancel={() => answerOrbQuestion(false)}
    >
      <p>This orb was written by a model. It could use:</p>
      <ul>
        {openings(question.manifest).map((opening) => (
          <li key={opening}>{opening}</li>
        ))}
      </ul>
    </ConfirmDialog>
  )
}
