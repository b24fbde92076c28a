import process from 'node:process';
import { setFlagsFromString } from 'node:v8';
import { createPlatform } from '../../platform/index.ts';
import { forbidMemoryDumps } from '../support/memory-dumps.ts';

// Also where it was started without `WITHOUT_DEBUGGER`.
process.on('SIGUSR1', () => undefined);
forbidMemoryDumps();
// Every relayed model request leaves a copy of its chat as garbage, for which V8 would grow the heap by 150 MB and more.
setFlagsFromString('--semi-space-growth-factor=1');
setFlagsFromString('--heap-growing-percent=30');
// A file call to a drive that hangs keeps its thread for good. Node has four, so a few of them would stop everything.
process.env['UV_THREADPOOL_SIZE'] = '16';

// The browser takes longest to start, so it does that while the rest is being loaded.
const platform = createPlatform();
const { runDesktop } = await import('./startup/run.ts');
runDesktop(platform);
