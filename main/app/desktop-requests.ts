/** The pages' requests to this computer that belong to no larger service. */
import type { AppHost, SystemHost } from '../../desktop/desktop-shell.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { ServerMode } from '../agents/manager/wake-schedule/server-mode.ts'
import type { ConnectorsService } from '../connectors/index.ts'
import type { TarvioEngine } from '../engine/index.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { createDiagnosticsReport } from './diagnostics.ts'
import { debugLogPath } from './log.ts'
import type { AnswerRequest } from './page-calls.ts'
import { openInTerminal } from './project-terminal.ts'

type Dependencies = {
  app: AppHost
  system: Pick<SystemHost, 'fetch'>
  homeFolder: string
  environment: NodeJS.ProcessEnv
  programs: LocalPrograms
  tarvioEngine: Pick<TarvioEngine, 'getHealth'>
  connectorsService: ConnectorsService
  serverMode: ServerMode
  logMain: (message: string) => void
}

export function answerDesktopRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { system, homeFolder, programs, connectorsService, serverMode, logMain } = dependencies
  const logPath = debugLogPath(homeFolder)
  answer('tarvio:get-diagnostics', () => createDiagnosticsReport({ ...dependencies, logPath }))
  answer('tarvio:open-in-terminal', (place) =>
    openInTerminal(place?.projectPath, { programs, platform: process.platform, logMain }),
  )

  answer('tarvio:text-to-speech', async (text) => {
    const { textToSpeech } = await import('../media/text-to-speech.ts')
    return textToSpeech(text, { ...dependencies, fetch: system.fetch })
  })
  answer('tarvio:transcribe-audio', async (wavBase64) => {
    const { transcribeAudioLocally } = await import('../media/local-transcription.ts')
    return transcribeAudioLocally(wavBase64, { homeFolder, programs, log: logMain })
  })

  answer('dori:list-drive-files', (connectorId = 'drive') =>
    orError(() => connectorsService.listDriveFiles({ connectorId })),
  )
  answer('dori:list-classroom-courses', (connectorId = 'classroom') =>
    orError(() => connectorsService.listClassroomCourses({ connectorId })),
  )

  answer('tarvio:server-mode-get-status', () => serverMode.getServerModeStatus())
  answer('tarvio:server-mode-enable', () => serverMode.enableServerMode())
  answer('tarvio:server-mode-disable', () => serverMode.disableServerMode())
}

async function orError<Reply>(ask: () => Promise<Reply>): Promise<Reply | { error: string }> {
  try {
    return await ask()
  } catch (error) {
    return { error: errorMessage(error) }
  }
}
