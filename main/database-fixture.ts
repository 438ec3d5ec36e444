import { closeSync, openSync, writeSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/** Overwrites the page in which a table or an index begins, as a failing disk may do. Nobody has the file open. */
export function damageDatabase(path: string, tableOrIndex: string): void {
  const db = new DatabaseSync(path)
  const { rootpage, size } = db
    .prepare('SELECT rootpage, page_size AS size FROM sqlite_schema, pragma_page_size WHERE name = ?')
    .get(tableOrIndex) as { rootpage: number; size: number }
  db.close()
  const file = openSync(path, 'r+')
  writeSync(file, Buffer.alloc(size), 0, size, (rootpage - 1) * size)
  closeSync(file)
}
