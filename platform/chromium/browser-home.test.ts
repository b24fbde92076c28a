/*
 * Fills a small home folder inside the temporary folder, makes a `BrowserHome` from it and
 * compares which files can be reached through the new home with a table of expected outcomes. It
 * works on real files, links and copies, and runs only on Linux, where the home gets furnished.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test } from 'vitest';
import { BrowserHome } from './browser-home.ts';
import { WorkFolder } from './work-folder.ts';

/**
 * `false` marks what must stay behind, even next to something wanted: `cert9.db` is copied,
 * `pkcs11.txt` beside it is not.
 */
const FILES = {
  '.config/gtk-3.0/settings.ini': true,
  'data/fonts/own.ttf': true,
  '.pki/nssdb/cert9.db': true,
  '.pki/nssdb/pkcs11.txt': false,
  '.local/lib/libwidevinecdm.so': false,
  'data/vulkan/implicit_layer.d/own.json': false,
};

test.skipIf(process.platform !== 'linux')(
  "a browser finds the member's fonts, dark mode and certificates, but no library of their home",
  () => {
    const member = mkdtempSync(path.join(tmpdir(), 'ostrel-member-'));
    onTestFinished(() => rmSync(member, { recursive: true }));
    for (const file of Object.keys(FILES)) {
      mkdirSync(path.join(member, path.dirname(file)), { recursive: true });
      writeFileSync(path.join(member, file), '');
    }
    const { environment } = new BrowserHome(new WorkFolder(tmpdir()), 'home', {
      HOME: member,
      XDG_DATA_HOME: path.join(member, 'data'),
      XDG_DATA_DIRS: `${member}/.local/share/flatpak/exports/share:/usr/share`,
    });
    expect(environment['XDG_DATA_HOME']).toBeUndefined();
    expect(environment['XDG_DATA_DIRS']).toBe('/usr/share');
    // The variable is not set here, so the default must point into the member's home, not the new
    // one.
    expect(environment['XAUTHORITY']).toBe(path.join(member, '.Xauthority'));
    // The member's data folder was moved, the browser's never is: `data/fonts/own.ttf` is looked
    // up as `.local/share/fonts/own.ttf`.
    const place = (file: string) =>
      path.join(environment['HOME'] ?? '', file.replace(/^data/, '.local/share'));
    expect(Object.fromEntries(Object.keys(FILES).map((file) => [file, existsSync(place(file))]))).toEqual(
      FILES,
    );
  },
);
