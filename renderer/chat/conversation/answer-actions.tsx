/*
 * Draws the row of actions for an answer: read aloud, rate, copy and, where the caller allows it,
 * regenerate. Speech and feedback live in stores shared by the answers and are looked up by
 * `messageId`, so a row shows just what concerns its own message. Regenerating takes no message;
 * it works on the active tab as it is at the time of the click.
 */
import { CopyButton, IconButton, icons, OneLine } from '../../kit/index.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { isBusy } from '../../state/session-tab.ts'
import { useFeedback, useSessionStore, useSpeech } from '../../stores.ts'
import './answer-actions.css'

/** Shorter texts are read faster than they are spoken. */
const MIN_SPEECH_LENGTH = 20

type AnswerActionsProps = { messageId: string; text: string; canRegenerate: boolean }

/** Shown under the pointer and the keyboard's focus. */
export function AnswerActions({ messageId, text, canRegenerate }: AnswerActionsProps) {
  return (
    <div className="answer-actions">
      {text.length >= MIN_SPEECH_LENGTH && <SpeakButton messageId={messageId} text={text} />}
      <FeedbackButtons messageId={messageId} />
      <CopyButton text={text} />
      {canRegenerate && (
        <IconButton place="header" icon={icons.retry} label="Regenerate response" onClick={regenerate} />
      )}
    </div>
  )
}

function SpeakButton({ messageId, text }: Pick<AnswerActionsProps, 'messageId' | 'text'>) {
  // The selector gives a boolean, so a row is drawn again when its own answer starts or stops, and
  // not when speech moves between two others.
  const isSpeaking = useSpeech(({ speakingMessageId }) => speakingMessageId === messageId)
  // The store holds one failure; rows of other messages get null and show nothing.
  const failure = useSpeech(({ failure }) => (failure?.messageId === messageId ? failure.reason : null))
  const { speak, stop } = useSpeech.getState()
  return isSpeaking ? (
    <IconButton data-once place="header" active icon={icons.stop} weight="fill" label="Stop speaking" onClick={stop} />
  ) : (
    <>
      {failure && (
        <span role="status" className="answer-actions-failure">
          <OneLine>{failure}</OneLine>
        </span>
      )}
      <IconButton
        data-once
        place="header"
        icon={icons.speak}
        label="Read aloud"
        onClick={() => void speak(messageId, text)}
      />
    </>
  )
}

const MARKS = [
  { mark: 'up', icon: icons.good, label: 'Good response' },
  { mark: 'down', icon: icons.bad, label: 'Bad response' },
] as const

function FeedbackButtons({ messageId }: Pick<AnswerActionsProps, 'messageId'>) {
  // Undefined while the message has no mark, and then neither button is filled or pressed.
  const given = useFeedback(({ marks }) => marks[messageId])
  const { toggle } = useFeedback.getState()
  return MARKS.map(({ mark, icon, label }) => (
    <IconButton
      key={mark}
      place="header"
      icon={icon}
      weight={mark === given ? 'fill' : 'regular'}
      label={label}
      aria-pressed={mark === given}
      data-mark={mark}
      onClick={() => toggle(messageId, mark)}
    />
  ))
}

/** Asks the last question again. The answer that was there stays as a version of it. */
function regenerate() {
  const state = useSessionStore.getState()
  const tab = activeTab(state)
  // The last message of the user, whichever answer the button stands under; `canRegenerate` has to
  // keep the button away from earlier answers.
  const question = tab?.messages.findLast(({ role }) => role === 'user')
  // A busy tab ignores the click. Otherwise the question is sent again with its content unchanged.
  if (tab && question && !isBusy(tab)) state.editAndResend(question.id, question.content)
}
