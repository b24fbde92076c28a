// npm run smoke: packs the runtime and starts it as its users do, with its window, until it says that all is well.
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { removeSealedTree } from '../../main/support/remove-tree.ts';
import { startDisplay } from '../../platform/testing/display.ts';
import { buildPacked } from '../build.ts';
import { CommandError, runCommand } from '../command.ts';
import { startPacked } from '../packed-run.ts';

/**
 * Covers the run of the packed runtime, 120 seconds from its start, but not the time spent packing
 * it.
 */
const PATIENCE_MS = 120_000;
const STAGES = [
  'shell-ready',
  'tray-active',
  'main-services-ready',
  'desktop-ready',
  'product-window-ready',
  'harness-ready',
];
/**
 * The `m` flag lets this line stand anywhere in the output, but it must match whole: with more
 * text behind `product-visible` it does not count.
 */
const WELL = /^OSTREL_PACKAGED_STARTUP_OK tray-active main-connection product-visible$/m;

await runCommand(async () => {
  await buildPacked();
  const hasDisplay = Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']);
  const display = hasDisplay ? null : await startDisplay();
  if (!hasDisplay && display === null) {
    throw new CommandError('The smoke run needs a display. Install xvfb and openbox, which give it one.');
  }
  const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-smoke-'));
  try {
    const run = startPacked({ dataFolder: path.join(folder, 'data'), display: display?.name });
    run.child.stdout?.pipe(process.stdout);
    // Without the kill, a runtime that hangs would keep the command waiting at `run.ended`, short
    // of the verdict and the cleanup below.
    const impatience = setTimeout(() => run.child.kill('SIGKILL'), PATIENCE_MS);
    const code = await run.ended;
    clearTimeout(impatience);
    const said = run.said();
    // The newline makes a stage count only under its full name, not as the beginning of a longer
    // one.
    const missing = STAGES.filter((stage) => !said.includes(`OSTREL_PACKAGED_STARTUP_STAGE ${stage}\n`));
    // An exit code of 0 is not enough: the closing line and all the stages must have been printed
    // too.
    if (code === 0 && WELL.test(said) && missing.length === 0) return 0;
    const stages = missing.length > 0 ? ` It never reached ${missing.join(', ')}.` : '';
    process.stderr.write(`The packed runtime did not start well (exit code ${code ?? 'none'}).${stages}\n`);
    return 1;
  } finally {
    display?.stop();
    await removeSealedTree(folder);
  }
});
