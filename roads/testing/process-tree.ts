// What a process uses together with all that it has started.
import { readdirSync, readFileSync } from 'node:fs';

const MS_PER_TICK = 10;

function procFile(pid: number, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'latin1');
  } catch {
    return '';
  }
}

/** The fields behind the program's name, which may hold blanks. */
const statOf = (pid: number) => procFile(pid, 'stat').split(') ').at(-1)!.split(' ').map(Number);

export const parentOf = (pid: number) => statOf(pid)[1]!;

/** A process and all that descend from it, whatever their environment. */
export function processTree(root: number): number[] {
  const parents = readdirSync('/proc')
    .map(Number)
    .filter(Boolean)
    .map((pid) => [pid, parentOf(pid)] as const);
  const tree = [root];
  for (const member of tree)
    tree.push(...parents.flatMap(([pid, parent]) => (parent === member ? [pid] : [])));
  return tree;
}

const sum = (values: readonly number[]) => values.reduce((total, value) => total + (value || 0), 0);
/** User and system time, also of the children that have ended. */
export const processorMs = (root: number) =>
  sum(processTree(root).flatMap((pid) => statOf(pid).slice(11, 15))) * MS_PER_TICK;
/** Pages that the processes share count once. */
export const megabytes = (root: number) =>
  sum(processTree(root).map((pid) => Number(/^Pss:\s+(\d+)/m.exec(procFile(pid, 'smaps_rollup'))?.[1]))) /
  1024;

/** Empty for a process that has ended. */
export const commandOf = (pid: number) => procFile(pid, 'cmdline').replaceAll('\0', ' ').trim();

/** A number from the kernel's status of a process, such as "VmRSS" in kilobytes. */
export const statusOf = (pid: number, field: string) =>
  Number(new RegExp(`^${field}:\\s+(\\d+)`, 'm').exec(procFile(pid, 'status'))?.[1]);
