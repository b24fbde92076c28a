import { X509Certificate } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { getCACertificates } from 'node:tls';
import { runProcess } from '../../main/support/child-process.ts';
import { isMissing } from '../../main/support/missing-file.ts';
import { programEnvironment } from '../../main/support/program-path.ts';

/** The public authorities that Debian's own package brings, some of which browsers have given up. */
const PUBLIC_FOLDER = '/usr/share/ca-certificates/mozilla';
const BATCH = 'batch';
const TIMEOUT_MS = 30_000;
const NO_PROGRAM =
  "The agents' browser does not trust what only this computer's own certificates vouch for, such as sites behind some company networks. To change that, install certutil (Debian's package libnss3-tools) and start Ostrel again.";

/**
 * A browser on Linux knows only its own list of authorities and such a database. Stores there what this process trusts
 * beyond the usual ones, such as a company's own authority.
 */
export async function storeCertificates(database: string, environment: NodeJS.ProcessEnv): Promise<void> {
  const certificates = await unusualCertificates();
  if (certificates.length === 0) return;
  const lines: string[] = [];
  for (const [index, text] of certificates.entries()) {
    const name = `ostrel-${index}`;
    await writeFile(path.join(database, name), text);
    // An authority, or one server that is trusted by itself.
    const trust = new X509Certificate(text).ca ? 'C,,' : 'P,,';
    lines.push(`-A -a -n ${name} -t ${trust} -i ${name}`);
  }
  await writeFile(path.join(database, BATCH), lines.join('\n'));
  const run = await runProcess('certutil', ['-B', '-d', 'sql:.', '-i', BATCH], {
    cwd: database,
    env: programEnvironment(environment),
    timeoutMs: TIMEOUT_MS,
  }).catch((cause: unknown) => {
    throw isMissing(cause) ? new Error(NO_PROGRAM) : cause;
  });
  if (run.code !== 0)
    throw new Error(`The agents' browser could not be told whom to trust: ${run.stderr.toString()}`);
}

/** The browser judges public authorities by rules of its own, which an entry in the database would lift. */
async function unusualCertificates(): Promise<readonly string[]> {
  const bare = (text: string) => text.replaceAll(/\s/g, '');
  const names = await readdir(PUBLIC_FOLDER).catch(() => []);
  const files = await Promise.all(names.map((name) => readFile(path.join(PUBLIC_FOLDER, name), 'latin1')));
  const usual = new Set([...getCACertificates('bundled'), ...files].map(bare));
  return getCACertificates('default').filter((text) => !usual.has(bare(text)));
}
