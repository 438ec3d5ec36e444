import { ORB_SDK_SCRIPT } from './orb-sdk-script.ts'

/** With the script that gives an orb its way to the app. */
export function injectOrbSdkIntoHtml(html: string): string {
  const headEnd = /<\/head>/i
  // As a function: in a text, "$&" and its like would stand for something else.
  return headEnd.test(html) ? html.replace(headEnd, (tag) => ORB_SDK_SCRIPT + tag) : ORB_SDK_SCRIPT + html
}
