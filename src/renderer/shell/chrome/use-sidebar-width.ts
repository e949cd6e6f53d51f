/*
 * Holds the sidebar's width in state and storage, and clamps it both when it is read and when it
 * is committed.
 */
import { useState } from 'react'
import { STORAGE_KEYS, stableJson, writeJson } from '../../foundation/storage/index.ts'

const SIDEBAR_WIDTH_PX = 252
export const SIDEBAR_MIN_PX = 220
export const SIDEBAR_MAX_PX = 360

/**
 * Takes unknown because the stored value may be anything: null gives 252, 100 gives 220 and 400
 * gives 360.
 */
export function clampSidebarWidth(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return SIDEBAR_WIDTH_PX
  return Math.min(SIDEBAR_MAX_PX, Math.max(SIDEBAR_MIN_PX, value))
}

/** The width of the open sidebar, which is kept for the next launch. */
export function useSidebarWidth() {
  const [width, setWidth] = useState(() => clampSidebarWidth(stableJson(STORAGE_KEYS.sidebarWidth, null)))
  function commitWidth(wanted: number): void {
    const clamped = clampSidebarWidth(wanted)
    setWidth(clamped)
    writeJson(STORAGE_KEYS.sidebarWidth, clamped)
  }
  return [width, commitWidth] as const
}
