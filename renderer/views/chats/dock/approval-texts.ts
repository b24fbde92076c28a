import {
  TOOL_APPROVAL_PREFIX,
  type HarnessApprovalDecision,
  type HarnessApprovalRequest,
} from '../../../../main/contracts/harness/approvals.ts';
import type { Translate } from '../../../i18n/texts.ts';

/** What would happen, as a question. */
export function approvalHeading(approval: HarnessApprovalRequest, t: Translate): string {
  const { kind, presentation, capabilityLabel } = approval;
  if (approval.browserRun) return t('chats.approval.heading.browser');
  if (approval.computerRun) return t('chats.approval.heading.computer');
  if (approval.browserDownload) return t('chats.approval.heading.download');
  if (kind !== 'tool') return t(`chats.approval.heading.${kind}`);
  const name = presentation?.type === 'structured' ? presentation.title : capabilityLabel;
  return t('chats.approval.heading.tool', { name });
}

type Permission = Exclude<HarnessApprovalDecision, 'deny'>;

/** The permissions that the runtime accepts for a card, the shortest first. */
export function offeredPermissions(approval: HarnessApprovalRequest): readonly Permission[] {
  if (approval.browserRun || approval.computerRun) return ['allow_run', 'allow_session'];
  const forChat = approval.approvalId.startsWith(TOOL_APPROVAL_PREFIX)
    ? approval.alwaysAllow === 'read_scope'
    : !approval.onceOnly;
  return [
    'allow_once',
    ...(forChat ? (['allow_session'] as const) : []),
    ...(approval.alwaysAllow ? (['allow_always'] as const) : []),
  ];
}

/** What "Always allow" would let agents do without asking. */
export function alwaysAllowText(approval: HarnessApprovalRequest, t: Translate): string | null {
  const { alwaysAllow, commandPermission = 'shell', capabilityLabel } = approval;
  if (!alwaysAllow) return null;
  if (alwaysAllow === 'tool') return t('chats.approval.always.tool', { name: capabilityLabel });
  if (alwaysAllow !== 'command') return t(`chats.approval.always.${alwaysAllow}`);
  return commandPermission === 'shell'
    ? t('chats.approval.always.everyCommand')
    : t('chats.approval.always.command', { command: commandPermission });
}

/** Writes out the characters that would hide or reorder what the member reads. */
export function revealHidden(text: string): string {
  return text.replaceAll(
    /(?![\n\t])[\p{Cc}\p{Cf}\u2028\u2029]/gu,
    (character) => `\\u{${character.codePointAt(0)?.toString(16)}}`,
  );
}
