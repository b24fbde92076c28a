/*
 * Turns an approval request into the words and choices of its card: a heading phrased as a
 * question, a subtitle, the permissions on offer and what a lasting permission would cover. The
 * functions share no state and read the same request fields, so one field can steer several of
 * them. Tool names for the heading and the "always" text come from one lookup, which prefers the
 * product's translated name and otherwise passes the runtime's label through revealHidden. That
 * function also stands alone for other text that a member reads before deciding.
 */
import { PRODUCT_TOOLS_BY_RUNTIME_NAME } from '../../../../main/contracts/agents/product-tools.ts';
import type {
  HarnessApprovalDecision,
  HarnessApprovalRequest,
} from '../../../../main/contracts/harness/approvals.ts';
import { REPEATED_CALL } from '../../../../main/contracts/product-api/chat/approvals.ts';
import type { PlainTextKey, Texts, Translate } from '../../../i18n/texts.ts';

const FILE_TOOLS: ReadonlyMap<string, PlainTextKey> = new Map([
  ['read', 'chats.tools.read'],
  ['read_media', 'chats.tools.read'],
  ['write', 'chats.tools.write'],
  ['edit', 'chats.tools.edit'],
  ['glob', 'chats.tools.glob'],
  ['grep', 'chats.tools.grep'],
]);

const INVISIBLE = /(?![\n\t])[\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\u2028\u2029\u2800]/gu;
const MAX_LINE_BREAKS = 2;
const MAX_SPACES = 40;

/** What would happen, as a question. */
export function approvalHeading(approval: HarnessApprovalRequest, t: Translate): string {
  // The first match wins, so the order is part of the meaning: a browser run that also carries a
  // category or a label keeps the browser heading. The comparisons with capabilityLabel need the
  // runtime's exact English text.
  const { kind, display, capabilityLabel } = approval;
  if (approval.browserRun) return t('chats.approval.heading.browser');
  if (approval.computerRun) return t('chats.approval.heading.computer');
  if (approval.browserDownload) return t('chats.approval.heading.download');
  if (display?.category === 'unredacted_file') return t('chats.approval.heading.unredacted');
  if (display?.toolName === REPEATED_CALL) return t('chats.approval.heading.repeat');
  if (capabilityLabel === 'Delete files') return t('chats.approval.heading.delete');
  if (capabilityLabel === 'Change and delete files') return t('chats.approval.heading.changeAndDelete');
  // The runtime files every tool of a server under the network, the product's own too.
  if (kind !== 'tool' && display?.category !== 'connector') return t(`chats.approval.heading.${kind}`);
  return t('chats.approval.heading.tool', { name: toolName(approval, t) });
}

/** What the heading leaves open: how many calls wait, or what is done to the files. */
export function approvalSubtitle({ members = [], display }: HarnessApprovalRequest, t: Translate): string {
  if (members.length > 1) return t('chats.approval.calls', { count: members.length });
  const fileTool = FILE_TOOLS.get(display?.toolName ?? '');
  return fileTool ? t(fileTool) : '';
}

/** A connector's tools have no names but their own. */
function toolName({ display, capabilityLabel }: HarnessApprovalRequest, t: Translate): string {
  const productTool = PRODUCT_TOOLS_BY_RUNTIME_NAME.get(display?.toolName ?? '');
  if (productTool) return t(`receipts.tools.${productTool.name}`);
  return revealHidden(capabilityLabel.replace(/^Approve /, ''));
}

type Permission = Exclude<HarnessApprovalDecision, 'deny'>;

/** The permissions that the runtime accepts for a card, the shortest first. */
export function offeredPermissions(approval: HarnessApprovalRequest): readonly Permission[] {
  // Runs are settled before onceOnly is read, so a browser run with onceOnly set still offers
  // allow_session.
  if (approval.browserRun || approval.computerRun) return ['allow_run', 'allow_session'];
  // onceOnly and alwaysAllow work independently: a command with onceOnly and alwaysAllow offers
  // allow_once and allow_always, without allow_session between them.
  return [
    'allow_once',
    ...(approval.onceOnly ? [] : (['allow_session'] as const)),
    ...(approval.alwaysAllow ? (['allow_always'] as const) : []),
  ];
}

/** What "Always allow" would let agents do without asking. */
export function alwaysAllowText(approval: HarnessApprovalRequest, { t, locale }: Texts): string | null {
  const { alwaysAllow, commandPermission = 'shell', joinedPermissions = [] } = approval;
  if (!alwaysAllow) return null;
  if (alwaysAllow === 'tool') return t('chats.approval.always.tool', { name: toolName(approval, t) });
  if (alwaysAllow !== 'command') return t(`chats.approval.always.${alwaysAllow}`);
  // Several joined permissions are listed in the member's locale. With a single one, the singular
  // text below names it.
  if (joinedPermissions.length > 1)
    return t('chats.approval.always.commands', {
      commands: new Intl.ListFormat(locale).format(joinedPermissions),
    });
  return coversEveryCommand(approval)
    ? t('chats.approval.always.everyCommand')
    : t('chats.approval.always.command', { command: joinedPermissions[0] ?? commandPermission });
}

export function coversEveryCommand(approval: HarnessApprovalRequest): boolean {
  const { alwaysAllow, commandPermission = 'shell', joinedPermissions } = approval;
  // joinedPermissions has no default here, unlike in alwaysAllowText: its mere presence makes the
  // answer false, even when commandPermission is 'shell'.
  return alwaysAllow === 'command' && commandPermission === 'shell' && !joinedPermissions;
}

/** Writes out the characters that would hide or reorder what the member reads, and counts long blank runs. */
export function revealHidden(text: string): string {
  // Invisible characters are written out first, so one placed inside a run of spaces becomes
  // visible text and the pieces around it are measured separately.
  return text
    .replaceAll(INVISIBLE, (character) => `\\u{${character.codePointAt(0)?.toString(16)}}`)
    .replaceAll(/\s{3,}/g, (blank) => {
      // Splitting gives one piece more than there are line feeds, hence the minus one. Three
      // breaks are replaced by a count, while two stay as they are.
      const breaks = blank.split('\n').length - 1;
      if (breaks > MAX_LINE_BREAKS) return `\n[↵ × ${breaks}]\n`;
      // With few breaks the line feeds stay and each stretch between them is measured alone: 40
      // spaces remain, 41 become a count.
      return blank.replaceAll(/[^\n]+/g, (spaces) =>
        spaces.length > MAX_SPACES ? ` [␣ × ${spaces.length}] ` : spaces,
      );
    });
}
