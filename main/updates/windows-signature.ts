import path from 'node:path';
import { z } from 'zod';
import { powershellString, runWindowsPowerShell } from '../support/windows-powershell.ts';
import { publisherMatches } from './signature/distinguished-name.ts';

const WINDOWS_SIGNATURE_CHECK_ATTEMPTS = 2;
const WINDOWS_SIGNATURE_CHECK_TIMEOUT_MS = 600_000;
const VALID_AUTHENTICODE_STATUS = 0;

const authenticodeResult = z.object({
  status: z.int(),
  subject: z.string().nullable(),
  path: z.string().nullable(),
});

/** No readable answer was obtained. It says nothing about the signature. */
export class WindowsSignatureCheckError extends Error {
  override readonly name = 'WindowsSignatureCheckError';

  constructor() {
    super('The Windows installer signature could not be checked.');
  }
}

/** Returns null for a file validly signed by one of the publishers, else what is wrong with it. */
export type WindowsSignatureVerifier = (
  publishers: readonly string[],
  file: string,
) => Promise<string | null>;

export function createWindowsSignatureVerifier(run = runWindowsPowerShell): WindowsSignatureVerifier {
  const read = async (file: string) => {
    for (let attempt = 1; attempt <= WINDOWS_SIGNATURE_CHECK_ATTEMPTS; attempt++) {
      try {
        return parseAuthenticodeResult(
          await run(authenticodeCommand(file), WINDOWS_SIGNATURE_CHECK_TIMEOUT_MS),
        );
      } catch {
        // A virus scanner may hold a fresh download during the first run.
      }
    }
    throw new WindowsSignatureCheckError();
  };
  return async (publishers, file) => {
    const { status, subject, path: checked } = await read(file);
    if (status !== VALID_AUTHENTICODE_STATUS) return `Authenticode status ${status}`;
    if (checked !== null && !sameWindowsPath(checked, file)) return 'Authenticode checked a different file';
    if (subject === null) return 'Authenticode signer is missing';
    const isExpected = publishers.some((publisher) => publisherMatches(publisher, subject));
    return isExpected ? null : `Unexpected Authenticode signer: ${subject}`;
  };
}

function authenticodeCommand(file: string): string {
  return [
    "$ErrorActionPreference = 'Stop'",
    // Constrained Language Mode refuses this; ASCII output still reads correctly.
    'try { [Console]::OutputEncoding = [System.Text.Encoding]::UTF8 } catch {}',
    // Without a module path, some Windows versions do not load the module on demand.
    String.raw`Import-Module (Join-Path $PSHOME 'Modules\Microsoft.PowerShell.Security') -ErrorAction SilentlyContinue`,
    `$signature = Get-AuthenticodeSignature -LiteralPath ${powershellString(file)}`,
    '$subject = if ($signature.SignerCertificate) { $signature.SignerCertificate.Subject } else { $null }',
    '@{ status = [int]$signature.Status; subject = $subject; path = $signature.Path } | ConvertTo-Json -Compress',
  ].join('; ');
}

/** Warnings may precede the answer. */
function parseAuthenticodeResult(output: string) {
  return authenticodeResult.parse(JSON.parse(output.trim().split('\n').at(-1) ?? ''));
}

function sameWindowsPath(left: string, right: string): boolean {
  return path.win32.normalize(left).toLowerCase() === path.win32.normalize(right).toLowerCase();
}
