/*
 * Draws one line for each problem that the composer or the voice input holds at the moment, with a
 * button beside the voice problem while there are takes left to read.
 */
import { Button, Still } from '../../kit/index.ts'
import { useComposer, useVoiceInput } from '../../stores.ts'

/** Why the last text, file or recording came to nothing. */
export function ComposerNotes() {
  const channelSendError = useComposer((state) => state.channelSendError)
  const fileProblem = useComposer((state) => state.fileProblem)
  const { voiceError, unreadTakes, readAgain } = useVoiceInput()
  const readAndBack = () => {
    // Not awaited, so the field has the focus again while the reading still goes on.
    void readAgain()
    useComposer.getState().focusField() // the pressed button leaves
  }
  return [channelSendError, fileProblem, voiceError]
    .filter((problem) => problem !== null)
    .map((problem) => (
      <Still key={problem} className="composer-note" role="status">
        {problem}{' '}
        {unreadTakes.length > 0 && problem === voiceError && (
          <Button kind="text" size="small" onClick={readAndBack}>
            Try again
          </Button>
        )}
      </Still>
    ))
}
