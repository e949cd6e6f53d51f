export { PathResolver } from './path-resolver.ts'
export { prepareUserData } from './prepare-user-data.ts'
export { feedChannel, RELEASE_CHANNELS, resolveChannel } from './release-channel.ts'
export { classifyUserDataLocation, resolveUserData } from './user-data-location.ts'
