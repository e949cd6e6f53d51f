/** Begins the name of every temporary folder of a document. The retention sweep and the purge find leftovers by it. */
export const OFFICE_TEMP_PREFIX = 'orvo-office-'
