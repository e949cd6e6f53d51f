import { bridge } from '../platform/bridge.ts'
import type { PageBridge } from '../shared/page-bridge.ts'
import {
  isClientMessage,
  PROCEDURE_CHANNEL,
  PROCEDURE_REPLY_CHANNEL,
  type ServerMessage,
} from '../shared/procedure-messages.ts'

const { os, arch, versions } = bridge

const api: PageBridge = {
  procedures: {
    send(message) {
      if (!isClientMessage(message)) return false
      bridge.send(PROCEDURE_CHANNEL, message)
      return true
    },
    onMessage: listener => bridge.on(PROCEDURE_REPLY_CHANNEL, message => listener(message as ServerMessage)),
  },
  platform: { os, arch, isMac: os === 'darwin' },
  versions: {
    shellVersion: versions.shell,
    engineVersion: versions.engine,
    runtimeVersion: versions.runtime,
  },
}

bridge.expose('api', api)
