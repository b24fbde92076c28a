import { setFlagsFromString } from 'node:v8';
import { createPlatform } from '../../platform/index.ts';

// Every relayed model request leaves a copy of its chat as garbage, of which V8 would keep four times the live heap.
setFlagsFromString('--heap-growing-percent=30');

// The browser takes longest to start, so it does that while the rest is being loaded.
const platform = createPlatform();
const { runDesktop } = await import('./startup/run.ts');
runDesktop(platform);
