import { readFile } from 'node:fs/promises';
import process from 'node:process';
import { runProcess } from '../../main/support/child-process.ts';
import { runWindowsPowerShell } from '../../main/support/windows-powershell.ts';

const TIMEOUT_MS = 5_000;
const BOOT_ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** Windows names no boot. A volatile key is never written to the disk, and so ends with the boot or sooner. */
const WINDOWS_SCRIPT = String.raw`
$ErrorActionPreference = 'Stop'
$access = [Microsoft.Win32.RegistryKeyPermissionCheck]::ReadWriteSubTree
$volatile = [Microsoft.Win32.RegistryOptions]::Volatile
$key = [Microsoft.Win32.Registry]::CurrentUser.CreateSubKey('Software\Ostrel Runtime Boot', $access, $volatile)
if ($null -eq $key.GetValue('id')) { $key.SetValue('id', [guid]::NewGuid().ToString()) }
$key.GetValue('id')
`;

const SOURCES: Partial<Record<NodeJS.Platform, () => Promise<string>>> = {
  linux: () => readFile('/proc/sys/kernel/random/boot_id', 'latin1'),
  async darwin() {
    const words = ['-n', 'kern.bootsessionuuid'];
    const { stdout } = await runProcess('/usr/sbin/sysctl', words, { env: {}, timeoutMs: TIMEOUT_MS });
    return stdout.toString();
  },
  win32: () => runWindowsPowerShell(WINDOWS_SCRIPT, TIMEOUT_MS),
};

/** The system's own name for the time since it was started. A time would not do: clocks are set, and drift. */
export async function readBootId(): Promise<string | null> {
  const answer = await SOURCES[process.platform]?.().catch(() => null);
  const id = answer?.trim() ?? '';
  return BOOT_ID.test(id) ? id : null;
}
