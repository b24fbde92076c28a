// npm run format [-- FOLDER …]: mends what lint and formatting can mend by themselves.
import process from 'node:process';
import { runCommand } from '../command.ts';
import { runTool } from '../tool.ts';

await runCommand(async (folders) => {
  await runTool('oxlint/bin/oxlint', ['--fix', ...folders]);
  const { code, output } = await runTool('oxfmt/bin/oxfmt', folders.length > 0 ? folders : ['.']);
  process.stdout.write(output);
  return code;
});
