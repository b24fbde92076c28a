// The runtime explains in English. What it is known to say is shown in the member's language, the rest as it stands.
import type { IpcResult } from '../../../../main/contracts/ipc/envelope.ts';
import type { ProductResult } from '../../../../main/contracts/product/result.ts';
import {
  SKILL_IMPORT_CANCELLED,
  SKILL_PACKAGE_FAILURE_MESSAGES,
  type SkillFailureKey,
} from '../../../../main/contracts/product/skill-messages.ts';
import type { Translate } from '../../../i18n/texts.ts';

const FINDINGS: readonly (readonly [RegExp, SkillFailureKey])[] = [
  [/UTF-8|carriage return/, 'textEncoding'],
  [/^SKILL\.md (?:must start|frontmatter)/, 'headerInvalid'],
  [/Markdown instructions/, 'instructionsMissing'],
  [/^Frontmatter 'name'/, 'nameInvalid'],
  [/^Frontmatter 'description' exceeds/, 'descriptionTooLong'],
  [/must be a non-empty string/, 'fieldEmpty'],
  [/unsupported top-level field/, 'unsupportedField'],
  [/^Frontmatter.*metadata/, 'metadataInvalid'],
  [/regular file without links/, 'linkedFile'],
  [/(?:size|byte) limit/, 'tooLarge'],
  [/could not be read/, 'readFailed'],
  [/contain a password or key/, 'secret'],
];

/** What a check found in a file of a skill. */
export function findingText(t: Translate, message: string, path: string | null = null): string {
  const key = FINDINGS.find(([form]) => form.test(message))?.[1];
  return key ? t(`skills.refusals.${key}`, { path: path ?? 'SKILL.md' }) : message;
}

/** Why a skill was not taken: null when the reply is no such refusal, and empty when the member cancelled. */
export async function refusalText(
  t: Translate,
  reply: Promise<IpcResult<ProductResult<unknown>>>,
): Promise<string | null> {
  const answer = await reply.catch(() => null);
  if (!answer?.ok || answer.value.ok) return null;
  const { message } = answer.value;
  if (message === SKILL_IMPORT_CANCELLED) return '';
  for (const [key, sentence] of Object.entries(SKILL_PACKAGE_FAILURE_MESSAGES)) {
    const [before = '', after] = sentence.split('{path}');
    const matches =
      after === undefined ? message === sentence : message.startsWith(before) && message.endsWith(after);
    const path = message.slice(before.length, message.length - (after?.length ?? 0));
    if (matches) return t(`skills.refusals.${key as SkillFailureKey}`, { path });
  }
  return null;
}
