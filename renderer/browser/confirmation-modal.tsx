import { motion } from 'motion/react'
import { useState } from 'react'
import {
  appearances,
  Badge,
  DecisionButtons,
  icons,
  Modal,
  OneLine,
  ScrollArea,
  scrollByKeyboard,
  useReadingTime,
} from '../kit/index.ts'
import { useBrowserConfirmations } from '../stores.ts'
import { keyOf, reasonLabel } from './confirmations.ts'
import './confirmation-modal.css'

/** Asks whether an agent may do in its browser what can't be taken back. It comes by itself, and a click beside it refuses. */
export function ConfirmationModal() {
  const { waiting, isBusy, answer } = useBrowserConfirmations()
  const [current, ...others] = waiting
  const isReadable = useReadingTime(current && keyOf(current))
  const [asked, setAsked] = useState(current) // still shown while the dialog fades
  if (current && current !== asked) setAsked(current)
  const request = current ?? asked
  if (!request) return null
  const { agentName, actionType, confidence, reason, targetLabel, pageUrl, signals } = request
  const canAnswer = isReadable && !isBusy
  return (
    <Modal
      open={current !== undefined}
      level="browserConfirmation"
      tone="permission"
      takesFocus={false}
      width={440}
      backdrop="dark"
      onBackdropClick={canAnswer ? () => void answer(false) : undefined}
      icon={<icons.permission size={18} />}
      title={
        <span className="browser-confirmation-agent">
          <OneLine>{agentName}</OneLine>
          {others.length > 0 && <Badge>+{others.length} more</Badge>}
        </span>
      }
      subtitle="Browser confirmation required"
      footer={
        <DecisionButtons
          choices={[
            { id: 'cancel', label: 'Cancel', tone: 'deny', icon: icons.close },
            { id: 'confirm', label: 'Confirm', tone: 'allow', icon: icons.check },
          ]}
          state={canAnswer ? 'open' : 'busy'}
          onChoose={(choice) => void answer(choice === 'confirm')}
        />
      }
    >
      {/* Comes in anew with each question, or the next one would look like an answer that was not taken. */}
      <motion.div key={keyOf(request)} className="browser-confirmation" {...appearances.dialog}>
        <p>
          <code>{actionType}</code> {confidence} confidence
        </p>
        <h3>{reasonLabel(reason)}</h3>
        <ScrollArea ref={scrollByKeyboard} className="browser-confirmation-target">
          <bdi>{targetLabel}</bdi>
        </ScrollArea>
        <div className="browser-confirmation-page">
          <ScrollArea ref={scrollByKeyboard}>
            <code>
              <bdi>{pageUrl}</bdi>
            </code>
            {signals.map((signal, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they never change, and two may say the same.
              <p key={place}>
                <bdi>{signal}</bdi>
              </p>
            ))}
          </ScrollArea>
        </div>
      </motion.div>
    </Modal>
  )
}
