import { stat } from 'node:fs/promises'

/** Also through a link. False for what is missing or cannot be looked at. */
export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    found => found.isDirectory(),
    () => false,
  )
