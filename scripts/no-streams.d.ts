// The shell layer's contract names this one type of Node's. Pages share the contract, and have no streams.
export type Readable = never
