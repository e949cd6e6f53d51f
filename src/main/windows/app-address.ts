import { BRAND } from '../../shared/brand.ts'
import { rendererOrigin } from '../scheme/index.ts'

/** Makes the check for the interface's own URLs. An unpackaged build may have a development server besides. */
export function createAppUrlCheck(
  isPackaged: boolean,
  env: NodeJS.ProcessEnv = process.env,
): (url: string) => boolean {
  const developmentOrigin = rendererOrigin(isPackaged, env)
  return url => {
    if (!URL.canParse(url)) return false
    const { protocol, host, origin } = new URL(url)
    // The origin of our own scheme reads "null", as that of every page without one.
    return (protocol === `${BRAND.appScheme}:` && host === BRAND.appHost) || origin === developmentOrigin
  }
}
