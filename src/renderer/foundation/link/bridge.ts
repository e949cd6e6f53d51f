import type { PageBridge } from '../../../shared/ipc/page-bridge.ts'

/** Absent when the page was opened outside the application. */
export const getBridge = (): PageBridge | undefined => (globalThis as { api?: PageBridge }).api
export const hasBridge = (): boolean => getBridge()?.procedures !== undefined
