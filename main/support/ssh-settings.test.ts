/*
 * Builds a small tree of SSH settings on disk and checks which real files `includedSettings`
 * reaches from its top file.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { includedSettings } from './ssh-settings.ts';
import { testFolder } from './testing/folder.ts';

test('all settings are found that a distribution includes, also by a link and by way of others', async () => {
  // The vendor file's `../policy` counts from `ssh/`, the folder of the first settings file, not
  // from `ssh_config.d/`.
  const base = testFolder({
    'ssh/ssh_config': 'Host *\n  SendEnv LANG\n#Include old\nInclude ssh_config.d/*.conf "more settings"\n',
    'ssh/ssh_config.d/50-vendor.conf': 'Match final all\n\tinclude = ../policy/openssh.config\n',
    'ssh/ssh_config.d/note.txt': '',
    'ssh/old': '',
    'ssh/more settings': 'Include ssh_config\nInclude not-there',
    'policies/default.txt': 'Ciphers aes256-ctr\n',
    'policy/': '',
  });
  const at = (name: string) => path.join(base, name);
  symlinkSync(at('policies/default.txt'), at('policy/openssh.config'));
  const found = await includedSettings(at('ssh/ssh_config'));
  // `ssh_config` is listed only because `more settings` includes it back; being found once also
  // ends that loop. The link appears as its target, and the missing `not-there` drops out.
  expect(found.map((file) => path.relative(base, file)).toSorted()).toEqual([
    'policies/default.txt',
    'ssh/more settings',
    'ssh/ssh_config',
    'ssh/ssh_config.d/50-vendor.conf',
  ]);
});
