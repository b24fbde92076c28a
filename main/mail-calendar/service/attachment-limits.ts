/*
 * Checks local files against a connector tool's size rules before they are attached. The paths are
 * read one after another, and the first one that is missing or too big ends the check with an
 * `invalid_request` error. The sum is compared only after the loop, so a file's own error comes
 * before the one about the total.
 */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { hostedConnectorLocalFileTool } from '../../contracts/agents/connector-files.ts';
import { MailCalendarError } from '../../contracts/mail/failures.ts';

const megabytes = (bytes: number) => `${(bytes / 2 ** 20).toFixed(1)} MB`;
const refused = (message: string) => new MailCalendarError('invalid_request', message);

/** Refuses files that the provider's tool would refuse too, in the member's words and before a mail is scheduled. */
export async function assertAttachable(toolName: string, paths: readonly string[]): Promise<void> {
  const rules = hostedConnectorLocalFileTool(toolName);
  // A tool without rules for local files is not checked at all.
  if (!rules) return;
  let total = 0;
  for (const file of paths) {
    const name = path.basename(file);
    // Any failure of `stat` counts as a missing file, while an empty file has size 0 and passes.
    const size = (await stat(file).catch(() => null))?.size;
    if (size === undefined) throw refused(`“${name}” is not there any more.`);
    if (size > rules.maxBytesPerFile) {
      const limit = megabytes(rules.maxBytesPerFile);
      throw refused(`“${name}” is ${megabytes(size)}, and a mail takes files up to ${limit}.`);
    }
    total += size;
  }
  if (total > rules.maxTotalBytes) {
    throw refused(
      `The files are ${megabytes(total)}, and a mail takes ${megabytes(rules.maxTotalBytes)} in all.`,
    );
  }
}
