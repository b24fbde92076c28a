import { readFile } from 'node:fs/promises';

/** A number from the kernel's status of a process, such as "VmRSS" in kilobytes. */
export async function statusOf(pid: number, field: string): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8');
  return Number(new RegExp(`^${field}:\\s+(\\d+)`, 'm').exec(status)?.[1]);
}

/** The browser's page processes below this one. */
export async function renderersBelow(pid: number): Promise<number[]> {
  const read = (name: string) => readFile(`/proc/${pid}/${name}`, 'utf8').catch(() => '');
  if ((await read('cmdline')).includes('--type=renderer')) return [pid];
  const children = (await read(`task/${pid}/children`)).split(' ').filter(Boolean).map(Number);
  return (await Promise.all(children.map(renderersBelow))).flat();
}
