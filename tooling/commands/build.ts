// npm run build [-- packed]: the page, the bridge scripts and the agents' programs, and for a packed build the main process with them.
import { readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { buildDevelopment, buildPacked, OUTPUT, RESOURCES } from '../build.ts';
import { runCommand } from '../command.ts';
import { ROOT } from '../tool.ts';

function sizeOf(folder: string): string {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((one) => one.isFile());
  const bytes = files.reduce((sum, one) => sum + statSync(path.join(one.parentPath, one.name)).size, 0);
  return `${path.relative(ROOT, folder)}: ${files.length} files, ${Math.ceil(bytes / 1024)} KiB`;
}

await runCommand(async ([kind]) => {
  const packed = kind === 'packed';
  await (packed ? buildPacked() : buildDevelopment());
  const folders = packed ? [RESOURCES] : ['renderer', 'bridge'].map((part) => path.join(OUTPUT, part));
  for (const folder of folders) process.stdout.write(`${sizeOf(folder)}\n`);
  return 0;
});
