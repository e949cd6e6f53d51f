/*
 * Starts the daemon on its parent port, and throws when there is none.
 */
import { parentPort } from '../platform/child.ts'
import { startDaemon } from './daemon.ts'

if (!parentPort) throw new Error('agentd must run as a utility process of the desktop shell.')
startDaemon({ port: parentPort, env: process.env, cwd: process.cwd() })
