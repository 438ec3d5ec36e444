import type { DatabaseSync } from 'node:sqlite'

/** All of it or nothing. Inside another transaction only this part is undone when it fails. */
export function inTransaction<Value>(db: DatabaseSync, run: () => Value): Value {
  // A deferred transaction that reads before it writes fails at once when another process writes in between.
  const [begin, commit, undo] = db.isTransaction
    ? ['SAVEPOINT step', 'RELEASE step', 'ROLLBACK TO step; RELEASE step']
    : ['BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK']
  db.exec(begin)
  try {
    const value = run()
    db.exec(commit)
    return value
  } catch (error) {
    if (db.isTransaction) db.exec(undo)
    throw error
  }
}
