/*
 * Collects the name, topic and first members of a new channel and hands them to the store in one
 * request. Until then all of it lives in this component, so cancelling drops it. The two text
 * fields are a component shared with the settings modal; they keep no state, and whoever uses them
 * holds the values and takes each change.
 */
import { useState } from 'react'
import { Button, Checkbox, Field, Modal, Note, OneLine, ScrollArea } from '../../kit/index.ts'
import { useTarvioAgents } from '../../org/index.ts'
import { useChannelStore, useDepartmentStore } from '../../stores.ts'
import './channel-dialogs.css'

export function CreateChannelModal() {
  const { agents, loading } = useTarvioAgents()
  const orgId = useDepartmentStore((state) => state.activeOrgId)
  const { creating, error, createChannel, closeCreateModal } = useChannelStore()
  const [name, setName] = useState('')
  const [topic, setTopic] = useState('')
  const [memberIds, setMemberIds] = useState<string[]>([])
  // Builds a new array each time, since React would not notice a change within the old one. Ids
  // stay in the order of ticking: unticking a in [a, b] leaves [b].
  const tick = (agentId: string, isTicked: boolean) =>
    setMemberIds(isTicked ? [...memberIds, agentId] : memberIds.filter((id) => id !== agentId))
  const create = () => {
    // The channel is created in the active org, so without one nothing is sent.
    if (!orgId) return
    // A topic of blanks alone becomes null. The name is not checked here, because the button is
    // disabled while it is blank.
    const channel = { name: name.trim(), topic: topic.trim() || null, orgId, initialMemberAgentIds: memberIds }
    // The catch only keeps the rejection from going unhandled. Closing the modal is not done on
    // this path.
    createChannel(channel).catch(() => {}) // `error` tells why
  }
  return (
    <Modal
      title="Create channel"
      onClose={closeCreateModal}
      onBackdropClick={closeCreateModal}
      onEscape={closeCreateModal}
      footer={
        <>
          <Button onClick={closeCreateModal}>Cancel</Button>
          <Button kind="primary" disabled={!name.trim()} busy={creating && 'Creating...'} onClick={create}>
            Create
          </Button>
        </>
      }
    >
      <div className="channel-dialog">
        <ChannelFields name={name} topic={topic} onName={setName} onTopic={setTopic} />
        <section>
          <h3>Initial members</h3>
          {loading && <p>Loading agents...</p>}
          {!loading && agents.length === 0 && <p>No agents available.</p>}
          <ScrollArea className="channel-agents">
            {agents.map(({ id, name: label }) => (
              <Checkbox
                key={id}
                shape="round"
                label={<OneLine>{label}</OneLine>}
                checked={memberIds.includes(id)}
                onChange={(isTicked) => tick(id, isTicked)}
              />
            ))}
          </ScrollArea>
        </section>
        {error && <Note tone="warn">{error}</Note>}
      </div>
    </Modal>
  )
}

/**
 * Values come in and changes go out; trimming is left to the caller, so blanks can be typed
 * freely.
 */
type ChannelFieldsProps = {
  name: string
  topic: string
  /** Left out for the channel of a division, which has the name of the division. */
  onName?: ((name: string) => void) | undefined
  onTopic: (topic: string) => void
}

/**
 * Without `onName` the name is still shown, but its field is disabled and the hint says where to
 * change it.
 */
export function ChannelFields({ name, topic, onName, onTopic }: ChannelFieldsProps) {
  return (
    <>
      <Field
        label="Name"
        placeholder="e.g. general"
        value={name}
        autoFocus
        disabled={!onName}
        hint={!onName && 'This is the name of its division, which you change on the Org Chart.'}
        onChange={(event) => onName?.(event.target.value)}
      />
      <Field
        label="Topic (optional)"
        placeholder="What's this channel about?"
        value={topic}
        onChange={(event) => onTopic(event.target.value)}
      />
    </>
  )
}
