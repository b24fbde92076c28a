// A stand-in for the command-line agent with an app server.
import process from 'node:process';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { PLAN_AUTH_HOSTS } from '../../../main/contracts/ipc/plan-sign-in-pages.ts';
import { Account, exitWith } from '../account.ts';
import { PRINTED_MODELS } from './models.ts';

/** No page reports back to this agent, so the member is taken to have signed in after a moment. */
const SIGN_IN_MS = 3_000;

/**
 * Options that are not listed here make parseArgs throw. Each "-c" adds one "key=value" text to
 * `config`, in the order given.
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    config: { type: 'string', short: 'c', multiple: true, default: [] },
    disable: { type: 'string', multiple: true },
    'device-auth': { type: 'boolean' },
    bundled: { type: 'boolean' },
  },
});
const account = new Account('CODEX_HOME');
// Compared as exact text, quotes included, and before any command runs, so even "logout" needs
// this setting.
if (!values.config.includes('cli_auth_credentials_store="file"')) {
  exitWith("Without a file store the sign-in would go into the system's keychain.", 2);
}

// Subcommands are matched as joined words: the arguments "login" and "status" give "login status",
// not "login" with an extra argument.
switch (positionals.join(' ')) {
  case 'app-server': {
    // Imported only here, so the other commands run without loading the server and its modules.
    const { serveAppServer } = await import('./app-server.ts');
    serveAppServer(account, values.config);
    break;
  }
  case 'debug models':
    console.log(JSON.stringify(PRINTED_MODELS));
    break;
  case 'login status':
    console.error(account.isSignedIn ? 'Logged in using ChatGPT' : 'Not logged in');
    // Callers can tell the state from the exit code alone. Setting it, rather than exiting, lets
    // pending output be written first.
    process.exitCode = account.isSignedIn ? 0 : 1;
    break;
  case 'login':
    console.log(`Open this address to sign in: https://${PLAN_AUTH_HOSTS.codex[0]}/practice-sign-in`);
    if (values['device-auth']) console.log('Enter this one-time code: PRAC-12345');
    await account.signIn(() => sleep(SIGN_IN_MS));
    break;
  case 'logout':
    account.signOut();
    break;
  default:
    exitWith('Unknown command.', 2);
}
