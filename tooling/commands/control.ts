// npm run control -- COMMAND [NAME=VALUE …]: raises in the running instance what this machine cannot raise by itself,
// for example: npm run control -- open-link address=ostrel://app/open
import process from 'node:process';
import { askInstance } from '../../platform/host/local-socket.ts';
import { CommandError, runCommand } from '../command.ts';
import { dataFolder } from '../running.ts';

/** Other commands that answer nothing have done something. */
const NOTHING_THERE: Readonly<Record<string, string>> = {
  panel: 'The panel is not open.',
  clipboard: 'Nothing was copied.',
};

await runCommand(async ([command = 'help', ...pairs]) => {
  const values = pairs.map((pair) => {
    const [, name, text] = /^([^=]+)=(.*)$/s.exec(pair) ?? [];
    if (name === undefined) throw new CommandError(`"${pair}" must have the form NAME=VALUE.`);
    return [name, text === 'true' ? true : text === 'false' ? false : text];
  });
  const answer = await askInstance(dataFolder(), { ...Object.fromEntries(values), command }, 0).catch(
    (error: NodeJS.ErrnoException) => {
      throw new CommandError(error.code === undefined ? error.message : 'No instance is running.');
    },
  );
  const text = answer === null ? NOTHING_THERE[command] : JSON.stringify(answer, null, 2);
  if (text !== undefined) process.stdout.write(`${text}\n`);
  return 0;
});
