/** Models write arguments of any type. What has the wrong one counts as left out. */
import { isNumber, isText } from '../../window-bridge/shapes.ts'

type Arguments = Record<string, unknown>

/** Empty for what is no text. */
export function trimmedText(args: Arguments, name: string): string {
  return (textIn(args, name) ?? '').trim()
}

export function textIn(args: Arguments, name: string): string | undefined {
  const value = args[name]
  return isText(value) && value ? value : undefined
}

export function numberIn(args: Arguments, name: string): number | undefined {
  const value = args[name]
  return isNumber(value) ? value : undefined
}

/** A text, or a list whose members are taken as texts. */
export function textsIn(args: Arguments, name: string): string | string[] | undefined {
  const value = args[name]
  return Array.isArray(value) ? value.map(String) : isText(value) ? value : undefined
}

/** Others make films of eight seconds, and wide ones. */
export function filmShapeIn({ duration_seconds: duration, aspect_ratio: ratio }: Arguments) {
  return {
    durationSeconds: [4, 6, 8].includes(duration as number) ? (duration as number) : 8,
    aspectRatio: ['16:9', '9:16', '1:1'].includes(ratio as string) ? (ratio as string) : '16:9',
  }
}
