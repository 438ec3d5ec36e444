/**
 * Writes byte counts in units of 1024; a size exactly at a bound takes the larger unit.
 */
const KB = 1024
const MB = KB * KB
const GB = KB * MB

export function formatSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`
  if (bytes < MB) return `${(bytes / KB).toFixed(1)} KB`
  return bytes < GB ? formatMb(bytes) : `${(bytes / GB).toFixed(2)} GB`
}

export const formatMb = (bytes: number) => `${(bytes / MB).toFixed(1)} MB`
