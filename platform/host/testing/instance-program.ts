// A minimal runtime: locks the folder given first, prints what it receives and runs until it is told to quit.
import { readFile } from 'node:fs';
import process from 'node:process';
import { createHostPorts } from '../index.ts';

const [folder, ...args] = process.argv.slice(2);
const say = (text: string) => process.stdout.write(`${text}\n`);

const absent = () => {
  throw new Error('This program has no windows.');
};
const { life, instance } = createHostPorts({
  panel: { follow: absent, render: absent, addNotice: absent, open: absent },
  shellVersion: () => '',
  headless: true,
  windows: absent,
  sessions: absent,
  browserDumps: () => null,
}).ports;
life.useDataFolder(folder!);
if (instance.take().acquired) {
  instance.onSecondStart((commandLine) => say(`second start ${commandLine.at(-1)}`));
  life.onOpenLink(({ address }) => say(`link ${address}`));
  say('holds');
  if (args.includes('--hangs')) {
    // As a drive does that answers no more: nobody ever writes to this pipe.
    readFile(args.at(-1)!, () => {});
  }
  if (args.includes('--ends-slowly')) {
    instance.beginEnding();
    say('ends');
    setTimeout(() => life.exit(0), 1_000);
  }
  if (args.includes('--relaunch') && process.env['OSTREL_TEST_RELAUNCHED'] !== '1') {
    process.env['OSTREL_TEST_RELAUNCHED'] = '1';
    life.relaunch();
    life.quit();
  }
} else {
  life.quit();
}
