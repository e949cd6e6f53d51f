/** Where a service writes its log records. The runtime hands each service one, and a test can read what it got. */
export type AgentLog = (record: { event: string; [field: string]: unknown }) => void
