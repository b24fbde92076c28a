import { readdirSync, readFileSync } from 'node:fs';
import process from 'node:process';
import type { MetricsPort, ProcessMetric } from '../ports.ts';

/** The kernel counts processor time and start times in these, whatever the machine. */
const TICKS_PER_SECOND = 100;

interface ProcessRow {
  readonly pid: number;
  readonly parent: number;
  readonly ticks: number;
  readonly startTicks: number;
  readonly pages: number;
}

function readRow(pid: number): ProcessRow | null {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'latin1');
    // The program's name stands in brackets and may hold anything; the numbers begin behind it with field 3.
    const fields = text.slice(text.lastIndexOf(')') + 2).split(' ');
    const field = (number: number) => Number(fields[number - 3]);
    return {
      pid,
      parent: field(4),
      ticks: field(14) + field(15),
      startTicks: field(22),
      pages: field(24),
    };
  } catch {
    return null; // It ended while the table was read.
  }
}

/** This process and all that descend from it. The kernel may leave some out, and not every one keeps these lists. */
function listFamily(): readonly number[] {
  const family = [process.pid];
  for (const pid of family) {
    const threads = readdirSync(`/proc/${pid}/task`);
    const children = threads.map((id) => readFileSync(`/proc/${pid}/task/${id}/children`, 'latin1'));
    family.push(...children.join('').split(' ').filter(Boolean).map(Number));
  }
  return family;
}

/** Returns this process and all that descend from it. Others are read once: they never join the family later. */
function familyReader(): () => readonly ProcessRow[] {
  let isFirst = true;
  let strangers = new Set<number>();
  return () => {
    if (isFirst) {
      isFirst = false;
      // The window is waited for, and the whole table can take longer than all else that a start reads.
      try {
        return listFamily().flatMap((pid) => readRow(pid) ?? []);
      } catch {
        // One of them has ended meanwhile, or there are no lists.
      }
    }
    const pids = readdirSync('/proc').map(Number).filter(Boolean);
    const rows = pids.flatMap((pid) => (strangers.has(pid) ? [] : (readRow(pid) ?? [])));
    const children = Map.groupBy(rows, ({ parent }) => parent);
    const family = rows.filter(({ pid }) => pid === process.pid);
    for (const row of family) family.push(...(children.get(row.pid) ?? []));
    strangers = new Set(pids).difference(new Set(family.map(({ pid }) => pid)));
    return family;
  };
}

function kindOf(pid: number): ProcessMetric['kind'] {
  if (pid === process.pid) return 'main';
  try {
    const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'latin1');
    if (commandLine.includes('--type=renderer')) return 'renderer';
    return commandLine.includes('--type=gpu-process') ? 'gpu' : 'other';
  } catch {
    return 'other';
  }
}

export function createMetrics(): MetricsPort {
  if (process.platform !== 'linux') {
    return {
      processes() {
        throw new Error('The process table is read on Linux only.');
      },
    };
  }
  const bootedAt = Number(/^btime (\d+)$/m.exec(readFileSync('/proc/stat', 'latin1'))?.[1]) * 1_000;
  const readFamily = familyReader();
  let before = new Map<string, number>();
  let readAt = performance.now();
  return {
    processes() {
      const now = performance.now();
      const seconds = (now - readAt) / 1_000;
      const ticks = new Map<string, number>();
      const metrics = readFamily().map((row): ProcessMetric => {
        const key = `${row.pid}:${row.startTicks}`;
        ticks.set(key, row.ticks);
        const used = (row.ticks - (before.get(key) ?? row.ticks)) / TICKS_PER_SECOND;
        return {
          kind: kindOf(row.pid),
          pid: row.pid,
          createdAt: bootedAt + (row.startTicks * 1_000) / TICKS_PER_SECOND,
          workingSetKiB: row.pages * 4,
          cpuPercent: seconds > 0 ? (used / seconds) * 100 : 0,
        };
      });
      before = ticks;
      readAt = now;
      return metrics;
    },
  };
}
