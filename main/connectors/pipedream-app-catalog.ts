/**
 * The apps that Pipedream can connect. The worker only answers searches, so the list is put together from many: first the
 * popular apps, and for the marketplace whatever any letter finds.
 */
import type { PipedreamApp } from '../../window-bridge/connectors.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { CloudWorker } from './cloud-worker.ts'
import { listItems } from './pipedream.ts'

/** An extended load that found fewer has not gone well. */
const MIN_EXTENDED_APP_COUNT = 200
/**
 * The 36 one-character queries go out in six rounds of six, and a round starts when the one before
 * it has been answered.
 */
const SEARCHES_AT_ONCE = 6

type Dependencies = {
  worker: Pick<CloudWorker, 'pipedreamRequest'>
  log: (message: string) => void
}

/**
 * Holds one list that both loads merge into. While a load runs, its promise is kept, so callers
 * that come at the same time share one set of searches instead of sending their own.
 */
export class PipedreamAppCatalog {
  readonly #dependencies: Dependencies
  #apps: PipedreamApp[] = []
  #isExtended = false
  #initialLoad: Promise<PipedreamApp[]> | null = null
  #extendedLoad: Promise<PipedreamApp[]> | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Until an extended load has come out whole, a call that finds no load running searches again,
   * and the result is merged into what is there. The array handed out is not changed later, since
   * a merge puts a new one in its place.
   */
  listApps(): Promise<PipedreamApp[]> {
    if (this.#isComplete()) return Promise.resolve(this.#apps)
    this.#initialLoad ??= this.#loadPopular().finally(() => {
      this.#initialLoad = null
    })
    return this.#initialLoad
  }

  listAppsExtended(): Promise<PipedreamApp[]> {
    if (this.#isComplete()) return Promise.resolve(this.#apps)
    // Reached when the last extended load ended with fewer than 200 apps. Clearing the flag lets
    // callers during the rebuild pass by this step and share the running load; the apps found so
    // far stay in the list.
    if (this.#isExtended) {
      this.#dependencies.log(`Extended cache had only ${this.#apps.length} apps; rebuilding`)
      this.#isExtended = false
    }
    this.#extendedLoad ??= this.#loadExtended().finally(() => {
      this.#extendedLoad = null
    })
    return this.#extendedLoad
  }

  #isComplete() {
    return this.#isExtended && this.#apps.length >= MIN_EXTENDED_APP_COUNT
  }

  async #loadPopular() {
    const searches = [
      ...POPULAR_PIPEDREAM_APPS.map((term) => this.#fetchAppsBatch(term, 5)),
      this.#fetchAppsBatch('', 100),
    ]
    this.#mergePipedreamApps((await Promise.all(searches)).flat())
    this.#dependencies.log(`Initial load: ${this.#apps.length} apps`)
    return this.#apps
  }

  async #loadExtended() {
    const found: PipedreamApp[] = []
    for (let first = 0; first < EXTENDED_APP_QUERIES.length; first += SEARCHES_AT_ONCE) {
      const terms = EXTENDED_APP_QUERIES.slice(first, first + SEARCHES_AT_ONCE)
      found.push(...(await Promise.all(terms.map((term) => this.#fetchAppsBatch(term, 100)))).flat())
    }
    // Counted after the searches, with no wait before the merge. Apps that a popular load added in
    // the meantime are therefore not logged as new.
    const earlier = this.#apps.length
    this.#mergePipedreamApps(found)
    this.#isExtended = true
    const { length } = this.#apps
    this.#dependencies.log(`Extended load complete: ${length} total apps (+${length - earlier} new)`)
    return this.#apps
  }

  async #fetchAppsBatch(term: string, limit: number): Promise<PipedreamApp[]> {
    const { worker, log } = this.#dependencies
    // An empty term leaves out `q` altogether; "google sheets" becomes `q=google+sheets&limit=5`.
    const query = new URLSearchParams({ ...(term && { q: term }), limit: String(limit) })
    try {
      return listItems(await worker.pipedreamRequest(`/apps?${query}`)).flatMap(readApp)
    } catch (error) {
      log(`fetchAppsBatch(${term}) failed: ${errorMessage(error)}`)
      // An empty batch keeps one failed search from rejecting the whole `Promise.all`, which would
      // lose what the others found.
      return []
    }
  }

  /** A known app keeps its place and takes the newer record. */
  #mergePipedreamApps(apps: PipedreamApp[]) {
    // A Map keeps a key where it was first set and replaces its value. Old slack and trello,
    // merged with asana and new slack, give new slack, trello, asana.
    const bySlug = new Map([...this.#apps, ...apps].map((app) => [app.name_slug, app]))
    this.#apps = [...bySlug.values()]
  }
}

/** None for a record that tells no name. */
function readApp(item: unknown): PipedreamApp[] {
  if (!isRecord(item) || !isText(item.name_slug) || !item.name_slug || !isText(item.name) || !item.name.trim())
    return []
  const { name_slug, name, img_src } = item
  // A picture with another scheme or a broken address is left out, but the app itself stays.
  const hasPicture = isText(img_src) && /^https?:/i.test(img_src) && URL.canParse(img_src)
  return [{ name_slug, name, ...(hasPicture && { img_src }) }]
}

const EXTENDED_APP_QUERIES = [...'abcdefghijklmnopqrstuvwxyz0123456789']
const POPULAR_PIPEDREAM_APPS = [
  'gmail',
  'google sheets',
  'google drive',
  'google calendar',
  'google analytics',
  'google ads',
  'google docs',
  'google classroom',
  'google search console',
  'slack',
  'notion',
  'github',
  'discord',
  'stripe',
  'shopify',
  'hubspot',
  'salesforce',
  'airtable',
  'trello',
  'asana',
  'linear',
  'jira',
  'clickup',
  'monday',
  'zoom',
  'microsoft teams',
  'dropbox',
  'figma',
  'mailchimp',
  'twilio',
  'paypal',
  'quickbooks',
  'telegram',
  'whatsapp',
  'youtube',
  'instagram',
  'facebook',
  'linkedin',
  'twitter',
  'tiktok',
  'reddit',
  'zendesk',
  'intercom',
  'calendly',
  'typeform',
  'wordpress',
  'webflow',
  'wix',
  'canva',
  'miro',
  'loom',
  'openai',
  'anthropic',
  'supabase',
  'firebase',
  'vercel',
  'datadog',
  'sentry',
  'aws',
  'azure',
]
