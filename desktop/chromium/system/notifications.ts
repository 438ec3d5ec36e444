/*
 * Shows system notifications through a script that runs in the app's current page. The callback
 * for a click stays in this process under a number, and only the number goes into the script. The
 * page sends it back through `tellHost`, and the two listeners from the constructor then run the
 * callback or drop it.
 */
import type { SystemHost } from '../../desktop-shell.ts'
import type { AppPages } from '../app-pages.ts'

type Notification = Parameters<SystemHost['notify']>[0]

/** Shown by the browser in the name of the app's page, so there are none without a window. */
export class Notifications {
  readonly #pages: AppPages
  readonly #clicks = new Map<number, () => void>()
  #lastId = 0

  constructor(pages: AppPages) {
    this.#pages = pages
    pages.hear('notification-closed', (id) => this.#clicks.delete(id as number))
    pages.hear('notification-clicked', (id) => this.#clicks.get(id as number)?.())
  }

  notify({ title, body, subtitle, silent = false, click }: Notification): boolean {
    const page = this.#pages.current()
    if (!page) return false
    const id = ++this.#lastId
    if (click) this.#clicks.set(id, click)
    // A subtitle becomes the first line of the body: 'Inbox' with 'Two new' gives 'Inbox', a line
    // break, 'Two new'.
    const options = { body: subtitle ? `${subtitle}\n${body}` : body, silent }
    page
      .evaluate(`{
        const icon = document.querySelector('link[rel=icon]')?.href
        const notification = new Notification(${JSON.stringify(title)}, { ...${JSON.stringify(options)}, icon })
        notification.onclick = () => {
          focus() // the browser lets a page bring its window up only now
          tellHost('notification-clicked', ${id})
          notification.close()
        }
        notification.onclose = () => tellHost('notification-closed', ${id})
      }`)
      .catch((error) => console.warn(`[desktop] a notification was not shown: ${error.message}`))
    // Tells only that there was a page to ask. A failure inside the page comes later and ends in
    // the warning.
    return true
  }
}
