/** For SQL that a model wrote: it reaches its own database file alone, and carries out what it was asked to. */
const { constants } = require('node:sqlite')

/** @typedef {import('node:sqlite').DatabaseSync} Database */

/**
 * Neither ATTACH nor VACUUM INTO reaches another file. With an empty name it is a temporary one, as for a plain VACUUM; of a name
 * that is computed, nothing is told here.
 * @param {Database} database
 */
function confineToFile(database) {
  database.setAuthorizer((action, fileName) =>
    action === constants.SQLITE_ATTACH && fileName !== '' ? constants.SQLITE_DENY : constants.SQLITE_OK,
  )
}

/**
 * Only the first of several statements would be carried out, without a word.
 * @param {Database} database
 * @param {string} sql
 */
function prepareOnlyStatement(database, sql) {
  const statement = database.prepare(sql)
  if (hasStatement(database, sql.slice(statement.sourceSQL.length))) {
    throw new Error('Only one statement at a time can be run')
  }
  return statement
}

/**
 * Comments are none.
 * @param {Database} database
 * @param {string} sql
 */
function hasStatement(database, sql) {
  try {
    database.prepare(sql)
    return true
  } catch (error) {
    return !String(error).includes('contains no statements')
  }
}

module.exports = { confineToFile, prepareOnlyStatement }
