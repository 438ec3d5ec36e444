import type { BridgeTransport } from './bridge-transport.ts'

export type DesktopServicesBridge = ReturnType<typeof createDesktopServicesBridge>

export function createDesktopServicesBridge({ request, packingRequest }: BridgeTransport) {
  return {
    selectDirectory: request('tarvio:select-directory', 0),
    openExternal: request('tarvio:open-external', 1),
    openInTerminal: packingRequest('tarvio:open-in-terminal', (sessionId: string, projectPath?: string) => ({
      sessionId,
      projectPath,
    })),
    attachFiles: request('tarvio:attach-files', 0),
    takeScreenshot: request('tarvio:take-screenshot', 0),
    pasteImage: request('tarvio:paste-image', 1),
    textToSpeech: request('tarvio:text-to-speech', 1),
    openFile: request('tarvio:open-file', 1),
    transcribeAudio: request('tarvio:transcribe-audio', 1),
    saveScreenshotToTemp: request('dori:save-screenshot-temp', 2),
    extractFileText: request('dori:extract-file-text', 1),
    readImageAsDataUrl: request('dori:read-image-as-dataurl', 1),
    checkAttachmentSupport: request('dori:check-attachment-support', 1),

    captureWindowContext: request('dori:capture-window-context', 3),
    listWindows: request('dori:list-windows', 0),
    focusWindow: request('dori:focus-window', 1),
    getWindowThumbnail: request('dori:get-window-thumbnail', 1),
    getActiveWindow: request('dori:get-active-window', 0),
  }
}
