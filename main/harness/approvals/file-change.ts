import { MAX_FILE_CHANGE_LENGTH, type ApprovalFileChange } from '../../contracts/agents/approval-card.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { textOf } from '../projection/fields.ts';
import { CardText, scriptRedaction } from './value-safety.ts';

/** What a file tool would write. A guarded file is often run later, so its text is redacted like a script. */
export function fileChangeOf(action: string, args: PlainRecord): ApprovalFileChange | undefined {
  if (action === 'edit') {
    const [before, after] = [shown(args.oldString), shown(args.newString)];
    return {
      type: 'edit',
      before: before.text,
      after: after.text,
      everywhere: args.replaceAll === true,
      truncated: before.truncated || after.truncated,
    };
  }
  // A connector's download folder is judged as a write that has no content.
  if (action === 'write' && 'content' in args) return { type: 'write', ...shown(args.content) };
  if (action !== 'patch' && action !== 'apply_patch') return undefined;
  return { type: 'patch', ...shown(args.patchText ?? args.patch) };
}

function shown(value: unknown): { text: string; truncated: boolean } {
  const whole = textOf(value) ?? '';
  // A patch marks its added lines, and "+rm" would not be read as a command.
  const card = new CardText(scriptRedaction(whole.slice(0, MAX_FILE_CHANGE_LENGTH).replaceAll(/^\+/gm, '')));
  const text = card.content(whole, MAX_FILE_CHANGE_LENGTH);
  return { text, truncated: card.truncated };
}
