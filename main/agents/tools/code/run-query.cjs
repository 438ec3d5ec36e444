/**
 * Runs one SQL statement of an agent on its database, in a process that can be ended: a query may have no end. Reads a request
 * from its input and writes the answer to its output.
 */
const { readFileSync } = require('node:fs')
const { DatabaseSync } = require('node:sqlite')
const { confineToFile, prepareOnlyStatement } = require('../../../sql-guard.cjs')

const BUSY_TIMEOUT_MS = 5_000

/** @type {{ path: string, sql: string, maxLength: number }} */
const request = JSON.parse(readFileSync(0, 'utf8'))
process.stdout.write(JSON.stringify(answer(request)))

/** @param {typeof request} request */
function answer({ path, sql, maxLength }) {
  try {
    const database = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS })
    database.exec('PRAGMA journal_mode = WAL')
    confineToFile(database)
    try {
      return { result: runStatement(database, sql, maxLength) }
    } finally {
      database.close()
    }
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) }
  }
}

/**
 * @param {DatabaseSync} database
 * @param {string} sql
 * @param {number} maxLength
 */
function runStatement(database, sql, maxLength) {
  const statement = prepareOnlyStatement(database, sql)
  statement.setReadBigInts(true)
  // A query may begin with a comment, and a change may return rows.
  if (!/^(select|pragma|with)/i.test(sql) && statement.columns().length === 0) {
    const { changes, lastInsertRowid } = statement.run()
    return JSON.stringify({ changes: Number(changes), lastInsertRowid: String(lastInsertRowid) })
  }
  const rows = []
  let length = 0
  for (const row of statement.iterate()) {
    rows.push(row)
    length += JSON.stringify(row, withWholeNumbers).length
    if (length >= maxLength) break
  }
  return JSON.stringify(rows, withWholeNumbers, 2)
}

/**
 * @param {string} _key
 * @param {unknown} value
 */
function withWholeNumbers(_key, value) {
  return typeof value === 'bigint' ? JSON.rawJSON(String(value)) : value
}
