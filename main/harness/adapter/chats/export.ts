/*
 * Turns a whole chat into one Markdown document with a suggested file name. exportSession loads
 * all messages through the binding, section gives each a heading by role, and markdown renders its
 * parts; the joined text is then redacted, cut to the limit and checked against the export schema.
 */
import type { HarnessMessage, HarnessMessagePart } from '../../../contracts/harness/messages.ts';
import {
  ExportHarnessSessionRequestSchema,
  HarnessSessionExportSchema,
  type HarnessSessionExport,
} from '../../../contracts/harness/sessions.ts';
import { redactCredentialLikeValues } from '../../../contracts/safety/credentials.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import type { AdapterContext } from '../context.ts';
import { listAllTransportMessages, toMessages } from '../messages.ts';

const MAX_EXPORT_LENGTH = 5_000_000;

export async function exportSession(context: AdapterContext, input: unknown): Promise<HarnessSessionExport> {
  const { sessionId } = ExportHarnessSessionRequestSchema.parse(input);
  const binding = await context.bindings.require(sessionId);
  const messages = await toMessages(context, binding, await listAllTransportMessages(context, sessionId));
  // Only ASCII letters, digits, underscores, spaces, dots and hyphens survive, so "Plan: A/B"
  // becomes "Plan AB". A title written wholly in other characters ends up empty and falls back to
  // "session".
  const name = binding.title.replaceAll(/[^\w. -]+/g, '').trim() || 'session';
  return HarnessSessionExportSchema.parse({
    schemaVersion: 1,
    sessionId,
    suggestedFileName: `${name}.md`,
    mimeType: 'text/markdown',
    // Two parts can look like a credential once they are joined.
    content: cutWhole(redactCredentialLikeValues(messages.map(section).join('\n\n')), MAX_EXPORT_LENGTH),
  });
}

function section({ role, parts }: HarnessMessage): string {
  // Parts that render to an empty string are dropped before the join, so they leave no blank
  // paragraphs. A message with no visible part still gets its heading.
  const text = parts.map(markdown).filter(Boolean).join('\n\n');
  return `## ${role === 'user' ? 'You' : 'Assistant'}\n\n${text}`;
}

/**
 * Tools appear by name and state alone, without input or output, and attachments by name.
 * Synthetic text and kinds without a case give an empty string, which section filters out.
 */
function markdown(part: HarnessMessagePart): string {
  switch (part.kind) {
    case 'text':
      return part.synthetic ? '' : part.text;
    case 'thinking':
      return `<details><summary>Reasoning</summary>\n\n${part.text}\n\n</details>`;
    case 'attachment':
      return `[Attachment: ${part.displayName}]`;
    case 'tool':
      return `[Tool: ${part.displayName} — ${part.state}]`;
    case 'question':
      // Several answers are joined with commas, as in "A, B"; an empty list joins to an empty
      // string and so shows as not answered.
      return part.questions
        .map(({ question, answers }) => {
          return `**${question}**\n\n${answers.map(({ value }) => value).join(', ') || '_Not answered_'}`;
        })
        .join('\n\n');
    case 'compaction':
      return '---\n\n_Context compacted_\n\n---';
    case 'error':
      return `> ${part.message}`;
    default:
      return '';
  }
}
