import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** What suits a browser but not an app: it would offer to keep the user's API keys, and remember what is typed in forms. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  net: { network_prediction_options: 2 }, // never: what is only announced to be loaded gives its host's name away
}

/** Makes the folder of the windows' browser, where its pages keep their data. The browser takes the preferences from there. */
export function prepareProfile(folder: string) {
  const preferences = join(folder, 'Default', 'Preferences')
  if (existsSync(preferences)) return
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  writeFileSync(preferences, JSON.stringify(PREFERENCES))
}
