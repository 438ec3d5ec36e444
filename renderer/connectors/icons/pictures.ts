/** The pictures that come with the pages, so that they show offline and no other host learns what the user connects. */
import calendar from '../pictures/built-in/calendar.png?inline'
import classroom from '../pictures/built-in/classroom.png?inline'
import drive from '../pictures/built-in/drive.png?inline'
import figma from '../pictures/built-in/figma.png?no-inline'
import gdocs from '../pictures/built-in/gdocs.png?inline'
import github from '../pictures/built-in/github.svg?inline'
import gmail from '../pictures/built-in/gmail.png?inline'
import gsheets from '../pictures/built-in/gsheets.png?inline'
import gslides from '../pictures/built-in/gslides.png?inline'
import linear from '../pictures/built-in/linear.svg?inline'
import notion from '../pictures/built-in/notion.svg?inline'
import slack from '../pictures/built-in/slack.png?inline'
import type { Pictures } from './icon-cache.ts'
import { SITE_HOSTS } from './site-hosts.ts'

const LOGOS = import.meta.glob<string>('../pictures/apps/*.svg', {
  eager: true,
  query: '?no-inline',
  import: 'default',
})

/** Of the services that Tarvio connects itself, by their ids. */
export const CONNECTOR_ICONS: Pictures = {
  gmail,
  calendar,
  drive,
  classroom,
  gdocs,
  gsheets,
  gslides,
  slack,
  notion,
  github,
  linear,
  figma,
}

/** Of apps that can be connected through Pipedream, by their slugs. */
export const FALLBACK_ICON_URLS: Pictures = {
  ...Object.fromEntries(Object.entries(LOGOS).map(([path, address]) => [path.match(/(\w+)\.svg$/)![1], address])),
  ...Object.fromEntries(
    Object.entries(SITE_HOSTS).map(([slug, host]) => [
      slug,
      `https://www.google.com/s2/favicons?${new URLSearchParams({ domain: host, sz: '64' })}`,
    ]),
  ),
}
