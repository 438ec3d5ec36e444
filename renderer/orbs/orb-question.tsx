import { Button, Modal, useReadingTime } from '../kit/index.ts'
import { openings } from '../state/session/orb-building.ts'
import { useSessionStore } from '../stores.ts'

/**
 * Before an orb is installed that reaches further than its own panel. It comes by itself, minutes after the wish, and an orb that is
 * refused is gone: no key that was meant for something else answers it.
 */
export function OrbQuestion() {
  const question = useSessionStore(({ orbQuestions }) => orbQuestions[0])
  const { answerOrbQuestion } = useSessionStore.getState()
  const isReadable = useReadingTime(question?.manifest.id)
  if (!question) return null
  return (
    <Modal
      takesFocus={false}
      width={400}
      title={`Install ${question.manifest.name}?`}
      footer={
        <>
          <Button disabled={!isReadable} onClick={() => answerOrbQuestion(false)}>
            Cancel
          </Button>
          <Button kind="destroy" disabled={!isReadable} onClick={() => answerOrbQuestion(true)}>
            Install
          </Button>
        </>
      }
    >
      <p>This orb was written by a model. It could use:</p>
      <ul>
        {openings(question.manifest).map((opening) => (
          <li key={opening}>{opening}</li>
        ))}
      </ul>
    </Modal>
  )
}
