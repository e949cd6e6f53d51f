import { bridge } from '../../bridge.ts'

bridge.expose('api', { ...bridge, words: { said: [] } })
