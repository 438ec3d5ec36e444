import type { ConnectorProvider } from '../../window-bridge/connector-catalog.ts'

type ProviderAddresses = {
  /** Where the user is sent to sign in. */
  oauthUrl: string
  /** Gives and renews tokens. */
  tokenUrl: string
  /** The only hosts that may be sent a token; one that begins with "*" stands for all below it. */
  apiHosts: readonly string[]
}

export const CONNECTOR_PROVIDERS: Readonly<Record<ConnectorProvider, ProviderAddresses>> = {
  google: {
    oauthUrl: 'https://accounts.google.com/o/oauth2/v2/auth',
    tokenUrl: 'https://oauth2.googleapis.com/token',
    apiHosts: ['googleapis.com', '*.googleapis.com'],
  },
  slack: {
    oauthUrl: 'https://slack.com/oauth/v2/authorize',
    tokenUrl: 'https://slack.com/api/oauth.v2.access',
    apiHosts: ['slack.com', '*.slack.com'],
  },
  notion: {
    oauthUrl: 'https://api.notion.com/v1/oauth/authorize',
    tokenUrl: 'https://api.notion.com/v1/oauth/token',
    apiHosts: ['api.notion.com'],
  },
  github: {
    oauthUrl: 'https://github.com/login/oauth/authorize',
    tokenUrl: 'https://github.com/login/oauth/access_token',
    apiHosts: ['api.github.com', 'uploads.github.com'],
  },
  linear: {
    oauthUrl: 'https://linear.app/oauth/authorize',
    tokenUrl: 'https://api.linear.app/oauth/token',
    apiHosts: ['api.linear.app'],
  },
  figma: {
    oauthUrl: 'https://www.figma.com/oauth',
    tokenUrl: 'https://api.figma.com/v1/oauth/token',
    apiHosts: ['api.figma.com'],
  },
}

/**
 * Notion answers only requests that name the version of its API for which they are written. Stripe and some others take a form,
 * such as "amount=500&currency=eur", and no JSON.
 */
export function headersFor(url: string, body?: string): Record<string, string> {
  const isNotions = URL.parse(url)?.hostname === 'api.notion.com'
  const type = body && /^[\w.[\]%]+=/.test(body) ? 'application/x-www-form-urlencoded' : 'application/json'
  return { ...(body && { 'content-type': type }), ...(isNotions && { 'notion-version': '2022-06-28' }) }
}

/** As a model writes it: with blanks, searches such as LIKE '%Acme%', and times such as T09:00+01:00, whose plus sign means a blank. */
export function parseAddress(url: string): URL | null {
  const isPlain = /%(?![\dA-F]{2})/i.test(url)
  const encoded = isPlain ? url.replace(/%(?![23][\dA-F])/gi, '%25') : url
  return URL.parse(encoded.replace(/(T\d\d:[\d:.]+)\+(?=\d\d:?\d\d)/g, '$1%2B'))
}
