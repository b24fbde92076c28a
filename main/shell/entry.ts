import { createPlatform } from '../../platform/index.ts';

// The browser takes longest to start, so it does that while the rest is being loaded.
const platform = createPlatform();
const { runDesktop } = await import('./startup/run.ts');
runDesktop(platform);
