// The update helper: it outlives the runtime and replaces the application while nothing of it runs.
import process from 'node:process';
import { runHelper } from './helper.ts';
import { systemTools } from './system-tools.ts';

process.exit(await runHelper(process.argv.slice(2), systemTools));
