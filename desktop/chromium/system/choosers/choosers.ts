/**
 * The user chooses files and folders in a window of the host's own: the browser's dialogs tell neither the path of a folder nor
 * where a new file is to go.
 */
import { constants } from 'node:fs'
import { access, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type { AppWindow, FileFilter, SystemHost } from '../../../desktop-shell.ts'
import type { AppPages } from '../../app-pages.ts'
import { viewFolder } from './folder-view.ts'

const ALL_FILES: FileFilter = { name: 'All files', extensions: ['*'] }
/**
 * A name is joined to the folder, so a separator in it would lead elsewhere.
 */
const NOT_IN_A_NAME = process.platform === 'win32' ? /[\\/:*?"<>|]/ : /\//

type Choice = {
  purpose: 'files' | 'folder' | 'save'
  title: string
  many?: boolean
  filters?: FileFilter[]
  suggestedName?: string
  colorScheme?: unknown
}
/** What the page asks while the user looks around. */
type Question =
  | { ask: 'choice' }
  | { ask: 'view'; folder: string; name: string; hidden: boolean; filter: number }
  /** May these be chosen? The page then decides on them. */
  | { ask: 'check'; paths: string[] }
  | { ask: 'check-new'; folder: string; name: string; replace: boolean }
/**
 * With exists, nothing is chosen yet: paths come only from another check-new that has replace set.
 */
type Checked = { paths: string[] } | { error: string } | { exists: true }

/**
 * Each public method describes a choice and hands it to #choose, which opens the window; while
 * that is open, its questions go to #answer, and the paths it decides on come back as the result,
 * or null.
 */
export class Choosers {
  readonly #pages: AppPages
  /** Where the user chose last. */
  #folder = homedir()

  constructor(pages: AppPages) {
    this.#pages = pages
  }

  chooseFiles({ title, many, filters, over }: Parameters<SystemHost['chooseFiles']>[0]) {
    return this.#choose(
      { purpose: 'files', title: title ?? (many ? 'Choose files' : 'Choose a file'), many, filters },
      over,
    )
  }

  async chooseFolder({ over }: Parameters<SystemHost['chooseFolder']>[0]) {
    return (await this.#choose({ purpose: 'folder', title: 'Choose a folder' }, over))?.[0] ?? null
  }

  async chooseSavePath({ suggestedName, over }: Parameters<SystemHost['chooseSavePath']>[0]) {
    // Any folder in the suggestion is dropped: /elsewhere/a.txt is offered as a.txt in the folder
    // shown.
    const choice: Choice = { purpose: 'save', title: 'Save as', suggestedName: basename(suggestedName) }
    return (await this.#choose(choice, over))?.[0] ?? null
  }

  async #choose(choice: Choice, over: AppWindow | undefined): Promise<string[] | null> {
    const html = await readFile(new URL('./chooser.html', import.meta.url), 'utf8')
    // The app may be set to another look than the system.
    const colorScheme = await this.#pages.current()?.evaluate('getComputedStyle(document.documentElement).colorScheme')
    // The choice is bound here, so the page sends only its question and #answer needs no state for
    // the open window.
    const answer = (question: unknown) => this.#answer(question as Question, { ...choice, colorScheme })
    // Anything but exactly dark gets the light background, also when no page is open to ask.
    const background = colorScheme === 'dark' ? '#242422' : '#f9f8f5' // as the document will have
    const look = { title: choice.title, background, width: 760, height: 540 }
    const paths = (await this.#pages.ask({ ...look, html, over, answer })) as string[] | null
    // A chosen folder is itself the next start; for /home/ada/a.txt it is /home/ada. Cancelling
    // leaves the start as it was.
    if (paths?.[0]) this.#folder = choice.purpose === 'folder' ? paths[0] : dirname(paths[0])
    return paths
  }

  #answer(question: Question, choice: Choice) {
    const filters = choice.filters?.length ? choice.filters : [ALL_FILES]
    switch (question.ask) {
      case 'choice':
        // The page gets the names of the filters only and later refers to one by its position, so
        // the order must be the same for both questions.
        return { ...choice, filters: filters.map(({ name }) => name), folder: this.#folder, home: homedir() }
      case 'view': {
        // When choosing a folder the filter's position is not looked at, and null leaves only
        // folders in the view.
        const extensions = choice.purpose === 'folder' ? null : filters[question.filter]!.extensions
        return viewFolder(question.folder, { ...question, extensions })
      }
      case 'check':
        return checkExisting(question.paths)
      case 'check-new':
        return checkNew(question)
    }
  }
}

/**
 * Stops at the first path that cannot be found, so either all are accepted or none. A link whose
 * target is gone counts as missing.
 */
async function checkExisting(paths: string[]): Promise<Checked> {
  for (const path of paths) {
    if (!(await stat(path).catch(() => null))) return { error: `“${basename(path)}” no longer exists.` }
  }
  return { paths }
}

async function checkNew({
  folder,
  name,
  replace,
}: {
  folder: string
  name: string
  replace: boolean
}): Promise<Checked> {
  // Both dot names pass the pattern but would stand for a folder.
  if (name === '.' || name === '..' || NOT_IN_A_NAME.test(name))
    return { error: `“${name}” cannot be the name of a file.` }
  const path = join(folder, name)
  const existing = await stat(path).catch(() => null)
  if (existing?.isDirectory()) return { error: `“${name}” is a folder here.` }
  // A file that exists must itself be writable; for a new one it is the folder that counts.
  const writable = await access(existing ? path : folder, constants.W_OK).then(
    () => true,
    () => false,
  )
  // Comes before the question about replacing, so the user is not asked about a file that could
  // not be written anyway.
  if (!writable) return { error: existing ? `“${name}” is protected from changes.` : 'You cannot save in this folder.' }
  return existing && !replace ? { exists: true } : { paths: [path] }
}
