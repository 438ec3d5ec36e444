/** Standard operating procedures of a department, which all its agents are told. */
export type SopRecord = {
  name: string
  filename: string
  /** The whole file. */
  content: string
  /** In bytes. */
  size: number
  modifiedAt: number
}

export type SopWriteResult = { success: true; record: SopRecord } | { success: false; error: string }

export type SopRequests = {
  'dori:sop-list': (departmentId: string) => SopRecord[]
  'dori:sop-get': (departmentId: string, name: string) => SopRecord | null
  'dori:sop-create': (departmentId: string, name: string, content: string) => SopWriteResult
  /** Creates one that is missing. */
  'dori:sop-update': (departmentId: string, name: string, content: string) => SopWriteResult
  'dori:sop-delete': (departmentId: string, name: string) => { success: boolean }
}
