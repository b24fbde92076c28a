import process from 'node:process';
import { setFlagsFromString } from 'node:v8';
import { createPlatform } from '../../platform/index.ts';

// Every relayed model request leaves a copy of its chat as garbage, of which V8 would keep four times the live heap.
setFlagsFromString('--heap-growing-percent=30');
// A file call to a drive that hangs keeps its thread for good. Node has four, so a few of them would stop everything.
process.env['UV_THREADPOOL_SIZE'] = '16';

// The browser takes longest to start, so it does that while the rest is being loaded.
const platform = createPlatform();
const { runDesktop } = await import('./startup/run.ts');
runDesktop(platform);
