/**
 * The system calls that a command on Linux may not make, as a seccomp program for bubblewrap.
 *
 * Namespaces leave two ways out. The kernel's keyring is inherited from the person's session. And a command that
 * shares the network also shares the abstract local sockets, among them that of every X display, through which it
 * could type and click as the person.
 *
 * Besides, `cp -a` may not copy the sockets that cover `.env` files. A program that serves a socket makes it by another
 * call.
 */

const ARCHITECTURES: Partial<Record<NodeJS.Architecture, Architecture>> = {
  x64: { id: 0xc000003e, socket: 41, mknodat: 259, addKey: 248, requestKey: 249, keyctl: 250 },
  arm64: { id: 0xc00000b7, socket: 198, mknodat: 33, addKey: 217, requestKey: 218, keyctl: 219 },
}

/** The kernel's name for an architecture (AUDIT_ARCH_*), and its numbers of the calls. */
type Architecture = Record<'id' | 'socket' | 'mknodat' | 'addKey' | 'requestKey' | 'keyctl', number>

/** Has this number on every architecture. Refused because io_uring can open sockets without passing the filter. */
const IO_URING_SETUP = 425
/** Call numbers from here on belong to the x32 ABI, a second way to the same calls on x64. */
const FIRST_X32_CALL = 0x40000000
const AF_UNIX = 1
/** Leads to the host of a virtual machine, whatever the network namespace. */
const AF_VSOCK = 40
/** The bits of a file's mode that tell its type, and those of a socket. */
const S_IFMT = 0o170000
const S_IFSOCK = 0o140000

/** Offsets into what the kernel tells a filter about a call. */
const CALL = 0
const ARCHITECTURE = 4
const FIRST_ARGUMENT = 16
const THIRD_ARGUMENT = 32

type Instruction = [code: number, skipIfTrue: number, skipIfFalse: number, value: number]

const ALLOW: Instruction = [0x06, 0, 0, 0x7fff0000]
/** The call fails with EPERM. */
const REFUSE: Instruction = [0x06, 0, 0, 0x00050001]
const load = (offset: number): Instruction => [0x20, 0, 0, offset]
const keepBits = (bits: number): Instruction => [0x54, 0, 0, bits]
const ifEqual = (value: number, ...then: Instruction[]): Instruction[] => [
  [0x15, 0, then.length, value],
  ...then,
]
const unlessEqual = (value: number, verdict: Instruction): Instruction[] => [[0x15, 1, 0, value], verdict]
const ifAtLeast = (value: number, verdict: Instruction): Instruction[] => [[0x35, 0, 1, value], verdict]

export const canFilterSyscalls = process.arch in ARCHITECTURES

export function syscallFilter({ localSockets }: { localSockets: boolean }): Buffer {
  const calls = ARCHITECTURES[process.arch]
  if (!calls) throw new Error(`Commands cannot be confined on ${process.arch}.`)
  const refusedCalls = [calls.addKey, calls.requestKey, calls.keyctl, IO_URING_SETUP]
  const refusedSockets = localSockets ? [AF_VSOCK] : [AF_VSOCK, AF_UNIX]
  return encode([
    // Another architecture has other numbers for the same calls.
    load(ARCHITECTURE),
    ...unlessEqual(calls.id, REFUSE),
    load(CALL),
    ...ifAtLeast(FIRST_X32_CALL, REFUSE),
    ...refusedCalls.flatMap(call => ifEqual(call, REFUSE)),
    ...ifEqual(calls.mknodat, load(THIRD_ARGUMENT), keepBits(S_IFMT), ...ifEqual(S_IFSOCK, REFUSE), ALLOW),
    ...unlessEqual(calls.socket, ALLOW),
    load(FIRST_ARGUMENT),
    ...refusedSockets.flatMap(family => ifEqual(family, REFUSE)),
    ALLOW,
  ])
}

function encode(program: readonly Instruction[]): Buffer {
  const bytes = Buffer.alloc(program.length * 8)
  for (const [index, [code, skipIfTrue, skipIfFalse, value]] of program.entries()) {
    bytes.writeUInt16LE(code, index * 8)
    bytes.writeUInt8(skipIfTrue, index * 8 + 2)
    bytes.writeUInt8(skipIfFalse, index * 8 + 3)
    bytes.writeUInt32LE(value, index * 8 + 4)
  }
  return bytes
}
