/** Files and pictures that the user gives to the composer. Each ends as an attachment of the tab or in a sentence. */
import type { TabAttachment } from '../../../window-bridge/prompt-context.ts'
import { settle } from '../../../window-bridge/result.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { readAsDataUrl, toAttachment } from '../file-attachments.ts'
import type { ComposerAccess, ComposerDependencies } from './composer.ts'
import { loadDraftFiles } from './draft.ts'

/** Lets the user see what goes out. */
const ANNOUNCED_AFTER_MS = 300

export type FileActions = {
  /** Resolves when all files that were given so far are attached. */
  filesRead: Promise<void>
  attachFiles(files: readonly File[]): Promise<TabAttachment[]>
  /** In code mode the model is asked to read the files at once. */
  dropFiles(files: readonly File[]): Promise<void>
  pasteImage(picture: File): Promise<void>
  /** Lets the user choose files on the disk. */
  chooseFiles(): Promise<void>
  /** Attaches again what was attached when the page was loaded anew. */
  bringBackFiles(): Promise<void>
}

export function createFileActions(
  { getState, setState }: ComposerAccess,
  { tarvio, sessions, storage }: Pick<ComposerDependencies, 'tarvio' | 'sessions' | 'storage'>,
): FileActions {
  const kept = loadDraftFiles(storage)

  /** A prompt that is sent meanwhile waits for them. */
  function reading<Value>(work: Promise<Value>): Promise<Value> {
    setState(({ filesRead }) => ({ filesRead: filesRead.then(() => work).then(() => {}), fileProblem: null }))
    return work
  }

  async function attachAll(files: readonly File[]): Promise<TabAttachment[]> {
    const { activeTabId, addAttachments } = sessions.getState()
    const read = await Promise.all(files.map((file) => settle(toAttachment(file))))
    const attachments = read.flatMap((outcome) => (outcome.ok ? outcome.value : []))
    if (attachments.length) addAttachments(attachments, activeTabId)
    const unread = files.filter((_, index) => !read[index]!.ok).map(({ name }) => name)
    if (unread.length) setState({ fileProblem: unreadMessage(unread) })
    return attachments
  }

  async function attachPasted(picture: File): Promise<void> {
    const { activeTabId, addAttachments } = sessions.getState()
    const pasted = await settle(readAsDataUrl(picture).then(tarvio.pasteImage))
    if (pasted.ok && pasted.value) addAttachments([pasted.value], activeTabId)
    else setState({ fileProblem: 'The pasted picture could not be read, so it was not attached.' })
  }

  async function attachChosen(): Promise<void> {
    const { activeTabId, addAttachments } = sessions.getState()
    const chosen = await settle(tarvio.attachFiles())
    if (!chosen.ok) setState({ fileProblem: `The files could not be attached: ${chosen.error}` })
    else if (chosen.value?.length) addAttachments(chosen.value, activeTabId)
    getState().focusField()
  }

  async function attachKept(): Promise<void> {
    const files = await Promise.all(
      kept.splice(0).map(async (file) => {
        const isPicture = file.type === 'image' && !file.dataUrl
        const picture = isPicture && (await answerOf(tarvio.readImageAsDataUrl(file.path)))
        return picture ? { ...file, dataUrl: picture.dataUrl } : file
      }),
    )
    if (files.length) sessions.getState().addAttachments(files)
  }

  return {
    filesRead: Promise.resolve(),
    attachFiles: (files) => reading(attachAll(files)),
    async dropFiles(files) {
      const attached = await getState().attachFiles(files)
      const { assistantMode, chatMode } = sessions.getState()
      if (assistantMode !== 'code' && chatMode !== 'code') return
      await new Promise((resolve) => setTimeout(resolve, ANNOUNCED_AFTER_MS))
      // By now the user may have sent or removed them, or gone to another tab.
      const waiting = attached.filter((file) => activeTab(sessions.getState())?.attachments.includes(file))
      if (waiting.length) await sessions.getState().sendMessage(announcement(waiting))
    },
    pasteImage: (picture) => reading(attachPasted(picture)),
    chooseFiles: () => reading(attachChosen()),
    bringBackFiles: () => reading(attachKept()),
  }
}

function unreadMessage(names: string[]): string {
  return names.length === 1
    ? `${names[0]} could not be read, so it was not attached.`
    : `These files could not be read, so they were not attached: ${names.join(', ')}`
}

function announcement(files: TabAttachment[]): string {
  const [first, ...others] = files
  if (first && !others.length) {
    return `I just dropped a file into our chat: ${first.name} at path ${first.path}. Please read and process it.`
  }
  const lines = files.map(({ name, path }) => `- ${name} (${path})`)
  return `I just dropped ${files.length} files into our chat:\n${lines.join('\n')}\n\nPlease read and process them.`
}
