// npm run format [-- FOLDER …]: mends what lint and formatting can mend by themselves.
import process from 'node:process';
import { endWithLauncher } from './lifetime.ts';
import { runTool } from './tool.ts';

endWithLauncher();
const folders = process.argv.slice(2);
await runTool('oxlint/bin/oxlint', ['--fix', ...folders]);
const { code, output } = await runTool('oxfmt/bin/oxfmt', folders.length > 0 ? folders : ['.']);
process.stdout.write(output);
process.exitCode = code;
