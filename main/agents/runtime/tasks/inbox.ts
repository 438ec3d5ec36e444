/** What other agents and the system have left for an agent. Its next run reads it. */
import { join } from 'node:path'
import { isBoolean, isNumber, isRecord, isText, orAbsent, recordOf } from '../../../../window-bridge/shapes.ts'
import { JsonListFile } from '../../../files/json-list-file.ts'
import { createRecordId } from '../record-id.ts'

/** Files of earlier versions may hold others, such as `approval_request`. */
export type InboxMessageType = 'task_delegation' | 'manager_escalation' | 'task_status' | 'task_review' | 'message'

export type InboxMessage = {
  id: string
  /** An agent, or a sender outside of Tarvio. */
  from: string
  fromName: string
  to: string
  type: InboxMessageType | (string & {})
  content: string
  /** What a message about a task says, field by field. */
  metadata?: Record<string, unknown>
  timestamp: number
  read: boolean
}

export type NewInboxMessage = Omit<InboxMessage, 'id' | 'timestamp' | 'read' | 'type'> & { type: InboxMessageType }

const isInboxMessage = recordOf<InboxMessage>({
  id: isText,
  from: isText,
  fromName: isText,
  to: isText,
  type: isText,
  content: isText,
  metadata: orAbsent(isRecord),
  timestamp: isNumber,
  read: isBoolean,
})

export function makeInboxMessage(message: NewInboxMessage, now: number): InboxMessage {
  return { id: createRecordId('msg', now), ...message, timestamp: now, read: false }
}

export function appendInboxMessage(agentDir: string, message: InboxMessage): void {
  inboxFile(agentDir).update((messages) => messages.push(message))
}

/** The oldest comes first. */
export function listUnreadInbox(agentDir: string): InboxMessage[] {
  return inboxFile(agentDir)
    .read()
    .filter(({ read }) => !read)
}

/** For the run that reads them. */
export const UNREAD_TASKS = 'There are unread tasks in your inbox.'

/** Mere messages wait for the next run. */
export function hasUnreadTasks(agentDir: string): boolean {
  return listUnreadInbox(agentDir).some(({ type }) => type !== 'message')
}

/** What a run is to see: a task that gets a run of its own is left to that. */
export function listInboxForRun(agentDir: string, hasRunToCome: (taskId: string) => boolean): InboxMessage[] {
  return listUnreadInbox(agentDir).filter(({ type, metadata }) => {
    const taskId = type === 'task_delegation' ? metadata?.taskId : undefined
    return !isText(taskId) || !hasRunToCome(taskId)
  })
}

/** Without ids, all are read. Whoever has shown some of them names those, since others may have come meanwhile. */
export function markInboxRead(agentDir: string, ids?: string[]): void {
  inboxFile(agentDir).update((messages) => {
    for (const message of messages) if (!ids || ids.includes(message.id)) message.read = true
  })
}

export function locateInbox(agentDir: string): string {
  return join(agentDir, 'inbox.json')
}

function inboxFile(agentDir: string) {
  return new JsonListFile(locateInbox(agentDir), isInboxMessage)
}
