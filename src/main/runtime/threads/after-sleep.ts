/** For so long after waking a machine mostly has no network yet: whatever begins then would fail. */
export const OFFLINE_AFTER_SLEEP_MS = 20_000
