// Linux lets every program change the limits of all others of its user. A command could so have the member's browser
// write its memory to a file, or give one of their programs the tag of agents' commands (`confined-processes.ts`).
import { readFile } from 'node:fs/promises';
import { replacePrivateFile } from './private-file.ts';

/** What the kernel calls the machine that a program was built for, and its number for the call `prlimit64`. */
const CALLS = [
  ['x64', 0xc000_003e, 302],
  ['x32', 0xc000_003e, 0x4000_0000 + 302],
  ['arm64', 0xc000_00b7, 261],
  ['x86', 0x4000_0003, 340],
  ['arm', 0x4000_0028, 369],
] as const;
const [CORE, LOCKS] = [4, 10];

const [LOAD, IF_EQUAL, ANSWER] = [0x20, 0x15, 0x06];
/** Where the kernel shows the call to the filter. Its arguments take eight bytes each, the lower half first. */
const [NUMBER, MACHINE, PROCESS, LIMIT, NEW_VALUE] = [0, 4, 16, 24, 32];
const [ALLOWED, FORBIDDEN] = [0x7fff_0000, 0x0005_0001];

/** An operation with its value, and how many of the next ones are skipped when the comparison holds and when not. */
type Instruction = readonly [operation: number, value: number, skipIfEqual?: number, skipElse?: number];

const PROGRAM: readonly Instruction[] = [
  ...CALLS.flatMap(([, machine, number], index): Instruction[] => [
    [LOAD, MACHINE],
    [IF_EQUAL, machine, 0, 2],
    [LOAD, NUMBER],
    [IF_EQUAL, number, (CALLS.length - 1 - index) * 4 + 1],
  ]),
  [ANSWER, ALLOWED],
  // Zero stands for the program itself.
  [LOAD, PROCESS],
  [IF_EQUAL, 0, 8],
  [LOAD, LIMIT],
  [IF_EQUAL, CORE, 1],
  [IF_EQUAL, LOCKS, 0, 5],
  // Without a new value the call only reads.
  [LOAD, NEW_VALUE],
  [IF_EQUAL, 0, 0, 2],
  [LOAD, NEW_VALUE + 4],
  [IF_EQUAL, 0, 1],
  [ANSWER, FORBIDDEN],
  [ANSWER, ALLOWED],
];

/** Writes the filter in the form that the kernel takes, unless it is there. */
export async function keepLimitFilter(file: string): Promise<void> {
  const rows = PROGRAM.map(([operation, value, skipIfEqual = 0, skipElse = 0]) => {
    const row = Buffer.from([operation, 0, skipIfEqual, skipElse, 0, 0, 0, 0]);
    row.writeUInt32LE(value, 4);
    return row;
  });
  const filter = Buffer.concat(rows);
  const earlier = await readFile(file).catch(() => null);
  if (!earlier?.equals(filter)) await replacePrivateFile(file, filter);
}
