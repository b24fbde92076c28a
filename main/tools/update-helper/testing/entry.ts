// The helper over stand-ins for the four programs of macOS. A bundle's "signature" is a file that names its signer.
import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { runHelper } from '../helper.ts';
import { type HelperTools, systemTools } from '../system-tools.ts';

const signerOf = (bundle: string) => readFileSync(path.join(bundle, 'Contents', 'signer'), 'utf8').split(' ');

const tools: HelperTools = {
  async run(program, words, signal) {
    const last = words.at(-1) ?? '';
    switch (`${path.basename(program)} ${words[0]}`) {
      case 'ditto -x':
        return systemTools.run('unzip', ['-q', words[2] ?? '', '-d', last], signal);
      case 'plutil -extract':
        // Info.plist holds nothing but the version here, so its whole text answers for the
        // extracted key.
        return readFileSync(last, 'utf8');
      case 'codesign --display': {
        const [identifier, team] = signerOf(last);
        return `Identifier=${identifier}\nTeamIdentifier=${team}\n`;
      }
      case 'codesign --verify':
        // The word before the bundle is the requirement. It has to contain each name of the signer
        // in double quotes, or the call throws as a failed codesign run does.
        if (signerOf(last).every((name) => words.at(-2)?.includes(`"${name}"`))) return '';
        throw new Error('The requirement is not met.');
      // The bundle is the only word of this call, first and last at once, so the case is built
      // from it.
      case `open ${last}`:
        spawn('sh', [path.join(last, 'Contents', 'open.sh')], { detached: true, stdio: 'ignore' }).unref();
        return '';
      default:
        throw new Error(`There is no ${program}.`);
    }
  },
  showWindow: () => () => undefined,
};

process.exit(await runHelper(process.argv.slice(2), tools));
