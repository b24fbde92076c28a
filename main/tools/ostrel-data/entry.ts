// `ostrel-data`: the command with which an agent reads its organization's data.
import process from 'node:process';
import { runOstrelDataCli } from './command.ts';

const interrupt = new AbortController();
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => interrupt.abort());
// `ostrel-data list | head` closes the pipe early, which is no failure.
process.stdout.on('error', () => undefined);

const { exitCode, stdout, stderr } = await runOstrelDataCli(
  process.argv.slice(2),
  process.env,
  interrupt.signal,
);
process.stdout.write(stdout);
process.stderr.write(stderr);
process.exitCode = exitCode;
