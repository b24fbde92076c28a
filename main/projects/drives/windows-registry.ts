/*
 * Asks Windows through a PowerShell script where OneDrive and Google Drive keep their folders. The
 * script prints one kind=base64 line for each path and ends with 'done'; the parser turns these
 * lines back into entries or throws. An error while reading the registry stops the script before
 * 'done', whereas a failure in the drive scan is swallowed and leaves the answer valid. The kinds
 * in the script, the line pattern and the entry type must therefore change together.
 */
import { runWindowsPowerShell } from '../../support/windows-powershell.ts';

const PROBE_TIMEOUT_MS = 15_000;
/**
 * At least one base64 character is required, which fits the script: it does not report empty
 * values.
 */
const LINE = /^(account|library|organization|google)=([A-Za-z0-9+/]+={0,2})$/;

export interface RegistryEntry {
  readonly kind: 'account' | 'library' | 'organization' | 'google';
  readonly path: string;
}

/** Paths travel as base64, because the console's code page would garble them. */
const WINDOWS_ONE_DRIVE_REGISTRY_SCRIPT = String.raw`
$ErrorActionPreference = 'Stop'
function Report($kind, $value) {
  if ($value -is [string] -and $value.Length -gt 0) {
    Write-Output ($kind + '=' + [Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($value)))
  }
}
function WithKey($parent, $name, $action) {
  $key = $parent.OpenSubKey($name, $false)
  if ($null -ne $key) { try { & $action $key } finally { $key.Close() } }
}
WithKey ([Microsoft.Win32.Registry]::CurrentUser) 'Software\Microsoft\OneDrive\Accounts' { param($accounts)
  foreach ($accountName in $accounts.GetSubKeyNames()) {
    WithKey $accounts $accountName { param($account)
      Report 'account' ($account.GetValue('UserFolder'))
      WithKey $account 'ScopeIdToMountPointPathCache' { param($mounts)
        foreach ($mount in $mounts.GetValueNames()) { Report 'library' ($mounts.GetValue($mount)) }
      }
      WithKey $account 'Tenants' { param($tenants)
        foreach ($tenantName in $tenants.GetSubKeyNames()) {
          WithKey $tenants $tenantName { param($tenant)
            foreach ($folder in $tenant.GetValueNames()) { Report 'organization' $folder }
          }
        }
      }
    }
  }
}
try {
  foreach ($drive in [IO.DriveInfo]::GetDrives()) {
    if ($drive.DriveType -ne 'Network' -and $drive.IsReady -and $drive.VolumeLabel -eq 'Google Drive') {
      Report 'google' $drive.RootDirectory.FullName
    }
  }
} catch {}
Write-Output 'done'
`;

export async function readWindowsDriveRegistry(): Promise<RegistryEntry[]> {
  const output = await runWindowsPowerShell(WINDOWS_ONE_DRIVE_REGISTRY_SCRIPT, PROBE_TIMEOUT_MS);
  return parseWindowsOneDriveRegistryPaths(output);
}

/**
 * Accepts an answer whole or not at all. 'done' alone is valid and gives an empty list.
 */
export function parseWindowsOneDriveRegistryPaths(output: string): RegistryEntry[] {
  const lines = output.trim().split(/\r?\n/);
  // The closing line proves that the script ran to its end. Without it, a cut-off answer would
  // pass for a complete but shorter list.
  if (lines.pop() !== 'done') throw unexpectedAnswer();
  return lines.map((line) => {
    const [, kind, encoded] = LINE.exec(line) ?? [];
    // Reached for an unknown kind as well as for malformed base64, since the pattern then yields
    // no groups.
    if (encoded === undefined) throw unexpectedAnswer();
    return { kind: kind as RegistryEntry['kind'], path: Buffer.from(encoded, 'base64').toString() };
  });
}

const unexpectedAnswer = () => new Error('Unexpected OneDrive registry answer');
