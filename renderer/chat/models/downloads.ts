/** What the downloader offers and how it tells of a download. */
import type { LocalModel, ModelPullProgress } from '../../../window-bridge/providers.ts'
import { NO_CONNECTION } from '../../../window-bridge/result.ts'
import { RECOMMENDED_LOCAL_MODELS, type RecommendedLocalModel } from '../../state/model-catalog.ts'

const DOWNLOADER_OPEN_KEY = 'tarvio:picker-downloader-open'
const GIGABYTE = 1_000_000_000

export function modelsToDownload(installed: readonly Pick<LocalModel, 'name'>[]): RecommendedLocalModel[] {
  return RECOMMENDED_LOCAL_MODELS.filter(({ id }) => !installed.some(({ name }) => name === id))
}

export function findModels(models: readonly RecommendedLocalModel[], typed: string): RecommendedLocalModel[] {
  const wanted = typed.trim().toLowerCase()
  return models.filter(({ id, label }) => [id, label].some((text) => text.toLowerCase().includes(wanted)))
}

export type Download = {
  status: string
  /** From 0 to 1; undefined while the size is unknown. */
  share: number | undefined
  /** Such as "1.2 GB / 4.8 GB". */
  size: string
}

/** Null when none is under way. */
export function describeDownload(progress: Omit<ModelPullProgress, 'modelName'> | undefined): Download | null {
  if (!progress || progress.status === 'success' || progress.status === 'error') return null
  const { status, total, completed = 0 } = progress
  return {
    status: status || 'starting',
    share: total ? completed / total : undefined,
    size: total ? `${formatBytes(completed)} / ${formatBytes(total)}` : '',
  }
}

/** Null when the last one has not failed. */
export function describeFailure(progress: Omit<ModelPullProgress, 'modelName'> | undefined): string | null {
  if (progress?.status !== 'error') return null
  const { error } = progress
  return error === NO_CONNECTION
    ? 'This needs Ollama, a free program from ollama.com. Is it installed and running?'
    : `Download failed: ${error}`
}

function formatBytes(bytes: number): string {
  return bytes > 0 ? `${(bytes / GIGABYTE).toFixed(1)} GB` : '0 GB'
}

/** The storage may be unusable; the downloader is then closed each time. */
export function isDownloaderOpen(storage: () => Storage): boolean {
  try {
    return storage().getItem(DOWNLOADER_OPEN_KEY) === 'true'
  } catch {
    return false
  }
}

export function rememberDownloader(storage: () => Storage, isOpen: boolean) {
  try {
    storage().setItem(DOWNLOADER_OPEN_KEY, String(isOpen))
  } catch {}
}
