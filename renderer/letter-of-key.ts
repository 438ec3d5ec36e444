/** For keys that do something with Control: where the keyboard types another script, their place counts, as in the browser. */
export function letterOfKey({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  return (/^[a-z]$/i.test(key) ? key : code.replace('Key', '')).toLowerCase()
}
