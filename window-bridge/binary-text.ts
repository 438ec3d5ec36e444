/** Which files are no text, for those who read them and for those who take them in. */
export const PROBE_BYTES = 1_024
const MAX_CONTROL_SHARE = 0.05

export const BINARY_FILE_ERROR = 'File appears to be binary. Use a different tool to reference binary files.'

/** `start` are the first `PROBE_BYTES` of the file. */
export function looksBinary(start: Uint8Array): boolean {
  const isControl = (byte: number) => (byte < 32 && byte !== 9 && byte !== 10 && byte !== 13) || byte === 127
  return start.includes(0) || start.filter(isControl).length > start.length * MAX_CONTROL_SHARE
}
