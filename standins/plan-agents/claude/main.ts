// A stand-in for the command-line agent that the library in this folder starts.
import { once } from 'node:events';
import process from 'node:process';
import { createInterface } from 'node:readline';
import { PLAN_AUTH_HOSTS } from '../../../main/contracts/ipc/plan-sign-in-pages.ts';
import { Account, exitWith } from '../account.ts';

const account = new Account('CLAUDE_CONFIG_DIR');

/** Takes any code but "wrong". */
async function askForCode(): Promise<void> {
  process.stdout.write('Paste code here if prompted > ');
  const [code] = await once(createInterface({ input: process.stdin }), 'line');
  // An open standard input would keep the process alive after the sign-in.
  process.stdin.destroy();
  if (code === 'wrong') exitWith('Invalid code.');
}

async function serveSession(): Promise<void> {
  // Loaded here so that the auth commands start without the session's modules.
  const [{ RpcPeer }, { Session }, { SessionOptionsSchema, UserMessageSchema }] = await Promise.all([
    import('../rpc.ts'),
    import('./session.ts'),
    import('./options.ts'),
  ]);
  let session: InstanceType<typeof Session> | undefined;
  const peer = new RpcPeer(process.stdin, process.stdout, {
    async handle(method, params) {
      // The start message must come first: a user message without a session is dropped by the
      // optional call.
      if (method === 'start') session = new Session(SessionOptionsSchema.parse(params), account, peer);
      if (method === 'user') session?.prompt(UserMessageSchema.parse(params));
      if (method !== 'end') return;
      await session?.finished();
      // The callback of an empty write runs after earlier output has been handled, so the exit
      // does not cut off the last messages.
      process.stdout.write('', () => process.exit(0));
    },
    onGarbage: () => exitWith('The input is no message.', 2),
  });
  // When the library's end of the pipe closes, the program stops at once, even in the middle of an
  // answer.
  process.stdin.on('end', () => process.exit(0));
}

switch (process.argv.slice(2).join(' ')) {
  case '--session':
    await serveSession();
    break;
  case 'auth status --json': {
    const status = { loggedIn: true, authMethod: 'oauth', subscriptionType: 'practice' };
    console.log(JSON.stringify(account.isSignedIn ? status : { loggedIn: false }));
    // Setting exitCode rather than calling exit lets the status line be written before the process
    // ends.
    process.exitCode = account.isSignedIn ? 0 : 1;
    break;
  }
  case 'auth login --claudeai':
    console.log(
      `If the browser did not open, visit: https://${PLAN_AUTH_HOSTS['claude-code'][0]}/practice-sign-in`,
    );
    await account.signIn(askForCode);
    break;
  case 'auth logout':
    account.signOut();
    break;
  default:
    exitWith('Unknown command.', 2);
}
