import { homedir, userInfo } from 'node:os'

/** The folder that "~" stands for: the environment's, else the account's. */
export const homeFolder = (): string => homedir() || userInfo().homedir
