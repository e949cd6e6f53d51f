import Database from 'better-sqlite3'

/**
 * Locks a file for this process and returns the function that unlocks it, or null when another process has it. It is an
 * exclusive SQLite lock, the one kind that Node.js can reach which the system frees when its holder crashes. It counts
 * between containers too and, where a network disk has locks at all, between machines.
 */
export function lockFile(path: string): (() => void) | null {
  const database = new Database(path, { timeout: 0 })
  try {
    database.exec('BEGIN EXCLUSIVE')
    return () => database.close()
  } catch (error) {
    database.close()
    if (error instanceof Database.SqliteError && error.code === 'SQLITE_BUSY') return null
    throw error
  }
}
