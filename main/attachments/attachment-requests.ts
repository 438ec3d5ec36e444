/** The pages' requests about what a prompt takes along: files that the user chooses, pastes or drops. */
import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import type { FileFilter, SystemHost, WindowHost } from '../../desktop/desktop-shell.ts'
import { getModelCapabilities } from '../../window-bridge/models/model-capabilities.ts'
import type { TabAttachment } from '../../window-bridge/prompt-context.ts'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import { isPathInside } from '../agents/tools/files/path-inside.ts'
import type { OverlayWindow } from '../app/overlay/overlay-window.ts'
import type { ScreenCaptures } from '../app/overlay/screen-captures.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import type { PickedPaths } from '../app/picked-paths.ts'
import { resolveFolder } from '../cli/chat/resolve-folder.ts'
import type { CuaTraceStore } from '../computer-use/traces/trace-store.ts'
import type { MediaFiles } from '../media/media-files.ts'
import { describeChosenFile, readPictureFile } from './chosen-files.ts'
import type { DocumentTexts } from './document-texts.ts'
import type { PastedImages } from './pasted-images.ts'

const FILTERS: FileFilter[] = [
  { name: 'All Files', extensions: ['*'] },
  { name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg'] },
  { name: 'Code', extensions: ['ts', 'tsx', 'js', 'jsx', 'py', 'rs', 'go', 'md', 'json', 'yaml', 'toml'] },
]
/** They read files by themselves, whatever the model behind them takes. */
const CODING_CLIS = ['claude-code', 'codex', 'gemini-cli']

/** A model makes them, with whatever program, and links to them in its answer. */
const DOCUMENT = /\.(?:pdf|docx|xlsx|pptx|odt|ods|odp|csv|tsv|txt|md|png|jpe?g|gif|webp|mp3|wav|m4a|mp4|webm|mov)$/i

/** What a coding CLI has edited. Scripts are missing: Windows runs a .js or .py that is opened. */
const SOURCE =
  /\.(?:tsx?|jsx|css|scss|less|vue|svelte|json|ya?ml|toml|xml|sql|graphql|proto|rs|go|java|kt|swift|cs?|cpp|h|hpp|log|diff|patch)$/i

/** The system would run other kinds of files, and their links need not come from the user. */
async function isOnlyShown(path: string): Promise<boolean> {
  const opened = await realpath(path).catch(() => '')
  return DOCUMENT.test(opened) || SOURCE.test(opened)
}

type Dependencies = {
  homeFolder: string
  locateAgentsFolder: () => string
  system: Pick<SystemHost, 'chooseFiles' | 'chooseFolder' | 'openFile' | 'showInFolder'>
  windows: Pick<WindowHost, 'onFileGiven'>
  overlay: Pick<OverlayWindow, 'mainWindow'>
  pickedPaths: PickedPaths
  documentTexts: DocumentTexts
  pastedImages: PastedImages
  traceStore: Pick<CuaTraceStore, 'holds'>
  media: { files: Pick<MediaFiles, 'holds'> }
  screenCaptures: Pick<ScreenCaptures, 'captureScreenForChat'>
  log: (tag: string, message: string) => void
}

export function answerAttachmentRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { system, windows, overlay, pickedPaths, documentTexts, pastedImages, traceStore, screenCaptures, log } =
    dependencies
  const mayShow = (path: string) => pickedPaths.isPickedPathGranted(path) || dependencies.media.files.holds(path)

  /** The document is read at once: the right to do so may have ended before the prompt is sent. */
  const grant = (path: string) => {
    pickedPaths.grantPickedPath(path)
    documentTexts.extractFileText(path)
  }
  windows.onFileGiven(grant)

  answer('tarvio:select-directory', async () => {
    const over = overlay.mainWindow
    const folder = over && (await system.chooseFolder({ over }))
    if (folder) pickedPaths.grantPickedPath(folder)
    return folder
  })
  answer('tarvio:attach-files', async () => {
    const over = overlay.mainWindow
    const paths = over && (await system.chooseFiles({ many: true, filters: FILTERS, over }))
    if (!paths?.length) return null
    for (const path of paths) grant(path)
    const attachments: TabAttachment[] = []
    for (const path of paths) attachments.push(await describeChosenFile(path))
    return attachments
  })
  answer('tarvio:paste-image', async (dataUrl) => {
    try {
      const attachment = await pastedImages.storePastedImage(dataUrl)
      if (attachment) pickedPaths.grantPickedPath(attachment.path)
      return attachment
    } catch (error) {
      log('PASTE_IMAGE', `failed: ${errorMessage(error)}`)
      return null
    }
  })
  answer('dori:save-screenshot-temp', async (dataUrl, name) => {
    try {
      return await pastedImages.saveScreenshot(dataUrl, name)
    } catch (error) {
      log('SAVE_SCREENSHOT', `failed: ${errorMessage(error)}`)
      return null
    }
  })
  answer('tarvio:take-screenshot', () => screenCaptures.captureScreenForChat(true))

  answer('dori:extract-file-text', (path) => documentTexts.extractFileText(path))
  answer('dori:read-image-as-dataurl', async (path) => {
    // What an agent has drawn stands in its reports.
    if (!mayShow(path) && !isPathInside(dependencies.locateAgentsFolder(), path)) return null
    try {
      return await readPictureFile(path)
    } catch (error) {
      log('READ_IMAGE_AS_DATAURL', `failed: ${errorMessage(error)}`)
      return null
    }
  })
  answer('dori:check-attachment-support', (model) => {
    if (CODING_CLIS.includes(model)) return { supportsVision: true, supportsDocuments: true }
    const { supportsVision, supportsDocuments } = getModelCapabilities(model ?? '')
    return { supportsVision, supportsDocuments }
  })
  answer('tarvio:open-file', async (address): Promise<Result> => {
    const path = resolveFolder(address, dependencies.homeFolder)
    if (!mayShow(path) && !traceStore.holds(path) && !(await isOnlyShown(path))) {
      if (existsSync(path)) system.showInFolder(path) // such as a script, which the user opens with what they like
      return { ok: false, error: 'file-not-approved' }
    }
    const error = await system.openFile(path)
    return error ? { ok: false, error } : { ok: true }
  })
}
