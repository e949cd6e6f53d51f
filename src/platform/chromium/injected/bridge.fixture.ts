/*
 * Exposes the bridge's own members and a nested object as `api`.
 */
import { bridge } from '../../bridge.ts'

bridge.expose('api', { ...bridge, nested: { list: [] } })
