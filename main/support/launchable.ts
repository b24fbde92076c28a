// What the system would run instead of showing it.
import { open } from 'node:fs/promises';
import path from 'node:path';

// prettier-ignore
const LAUNCHABLE_EXTENSIONS: ReadonlySet<string> = new Set([
  '.action', '.app', '.appinstaller', '.application', '.appref-ms', '.appx', '.appxbundle', '.bat', '.chm', '.cmd',
  '.com', '.command', '.cpl', '.diagcab', '.dmg', '.exe', '.fileloc', '.hta', '.img', '.inetloc', '.iso', '.jar', '.js',
  '.jse', '.lnk', '.mpkg', '.msc', '.msi', '.msix', '.msixbundle', '.msp', '.pif', '.pkg', '.ps1', '.py', '.pyw',
  '.reg', '.scf', '.scr', '.settingcontent-ms', '.terminal', '.tool', '.url', '.vbe', '.vbs', '.vhd', '.vhdx',
  '.webloc', '.workflow', '.wsf', '.wsh', '.xll',
  // Linux launchers.
  '.appimage', '.desktop',
]);

const ALIAS_HEADER_BYTES = 12;

export function hasLaunchableName(name: string): boolean {
  // Windows drops trailing dots and spaces.
  return LAUNCHABLE_EXTENSIONS.has(path.extname(name.replace(/[. ]+$/, '')).toLowerCase());
}

/** A macOS alias can point at any program, whatever its own name. */
export async function isFinderAlias(file: string): Promise<boolean> {
  try {
    await using handle = await open(file, 'r');
    const { buffer, bytesRead } = await handle.read(
      Buffer.alloc(ALIAS_HEADER_BYTES),
      0,
      ALIAS_HEADER_BYTES,
      0,
    );
    return /^book.{4}mark$/s.test(buffer.toString('latin1', 0, bytesRead));
  } catch {
    return false;
  }
}
