/*
 * Turns one tool call into findings: the inspected paths it touches, whether it asks regardless of
 * them, and whether it only reads. A shell command is split into words, checked for critical
 * operations, and then has its folder and path operands inspected. Another tool is mapped to the
 * files its arguments name, or to its connector rule when it names none. Refusals are thrown,
 * while a need for approval is only reported, for policy.ts to combine with the boundaries of the
 * targets.
 */
import type { PlainRecord } from '../../contracts/values/records.ts';
import { DECISION_MAX_FILES } from '../bridge/decisions.ts';
import type { ToolAction } from '../records/servers.ts';
import { IS_WINDOWS } from './critical-paths.ts';
import { fileTargetField } from './navigation.ts';
import { inspectPath, type PathInspection, type PolicyScope } from './path-inspection.ts';
import type { ToolPolicy } from './schema.ts';
import { inspectOperand } from './shell/expansion.ts';
import { isCriticalOperation, isDestructive } from './shell/harm.ts';
import { shellPathOperands } from './shell/operands.ts';
import { shellPolicyInput, type ShellWord } from './shell/policy-input.ts';
import { isReadOnlyShellCommand } from './shell/read-only.ts';
import {
  EXCEL_READING_TOOLS,
  EXCEL_TOOLS,
  FILE_READING_TOOLS,
  FILE_WRITING_TOOLS,
  hasExcelPrefix,
  isAlwaysAskProductTool,
  ORDINARY_TOOLS,
  SHELL_TOOLS,
} from './tool-sets.ts';

const MAX_COMMAND_LENGTH = 32_000;
const MAX_PATCH_TARGETS = 128;

const BLOCKED = 'Ostrel policy blocks this tool.';
/**
 * A move names two files, and both count: "*** Move to: b.txt" adds b.txt beside the file of its
 * update header.
 */
const PATCH_TARGET = /^\*\*\* (?:Add File|Update File|Delete File|Move to): (.*)$/gm;
const NULL_DEVICE = '/dev/null';
const OUTPUT_REDIRECTIONS = new Set<string | undefined>(['>', '>>', '>|', '&>', '&>>', '>&']);

export interface Findings {
  readonly targets: readonly PathInspection[];
  /** The call needs approval wherever its targets lie. */
  readonly asks: boolean;
  /**
   * Only then can policy.ts offer to remember the approval as a read scope.
   */
  readonly onlyReads: boolean;
}

/** Finds what a call touches, or throws its refusal. */
export async function judge(
  scope: PolicyScope,
  tool: string,
  args: PlainRecord,
  sessionId: string | undefined,
): Promise<Findings> {
  if (SHELL_TOOLS.has(tool)) return judgeCommand(scope, args, sessionId);
  const files = namedFiles(scope, tool, args);
  if (files) {
    const targets: PathInspection[] = [];
    for (const { target, write } of files) targets.push(await inspectPath(scope, target, write, sessionId));
    // An Excel writing tool given only image_path has a list of pure reads, so the tool itself
    // must be asked too.
    return { targets, asks: false, onlyReads: files.every(({ write }) => !write) && !isExcelWrite(tool) };
  }
  // The rule is read first, so a denied tool throws even if it would ask every time.
  const asks =
    !ORDINARY_TOOLS.has(tool) && (ruleOf(scope.policy, tool) === 'ask' || isAlwaysAskProductTool(tool));
  return { targets: [], asks, onlyReads: false };
}

/** A tool without a rule asks; one that is denied throws. */
export function ruleOf({ connectorRules }: ToolPolicy, tool: string): Exclude<ToolAction, 'deny'> {
  // A tool named "constructor" must not pick up an inherited member as its rule.
  const rule = Object.hasOwn(connectorRules, tool) ? connectorRules[tool] : undefined;
  if (rule === 'deny') throw new Error(BLOCKED);
  return rule ?? 'ask';
}

function isExcelWrite(tool: string): boolean {
  return EXCEL_TOOLS.has(tool) && !EXCEL_READING_TOOLS.has(tool);
}

/** Null for a tool that names no files. */
function namedFiles({ directory }: PolicyScope, tool: string, args: PlainRecord) {
  const all = (targets: readonly unknown[], write: boolean) => targets.map((target) => ({ target, write }));
  if (tool === 'patch' || tool === 'apply_patch')
    return all(patchTargets(args['patchText'] ?? args['patch']), true);
  if (FILE_READING_TOOLS.has(tool) || FILE_WRITING_TOOLS.has(tool)) {
    // A search without a path covers the working folder, so that folder is judged.
    return all([args[fileTargetField(tool, args)] ?? directory], FILE_WRITING_TOOLS.has(tool));
  }
  if (hasExcelPrefix(tool)) {
    if (!EXCEL_TOOLS.has(tool)) throw new Error(BLOCKED);
    const files = [...all([args['path']], isExcelWrite(tool)), ...all([args['image_path']], false)];
    if (files.every(({ target }) => target === undefined)) throw new Error('Invalid file target.');
    // Only absent fields are dropped; a null stays and is refused by inspectPath.
    return files.filter(({ target }) => target !== undefined);
  }
  if (tool !== 'decide') return null;
  // Without files the list is empty, not null, so the call is allowed without reaching the
  // connector rules.
  const { files = [] } = args;
  if (!Array.isArray(files) || files.length > DECISION_MAX_FILES) throw new Error('Invalid file target.');
  return all(files, false);
}

function patchTargets(patch: unknown): string[] {
  if (typeof patch !== 'string') throw new Error('Invalid patch.');
  const targets = Array.from(patch.matchAll(PATCH_TARGET), ([, target = '']) => target);
  // A patch without a recognized header would otherwise have no targets and pass unasked.
  if (targets.length === 0 || targets.length > MAX_PATCH_TARGETS) {
    throw new Error('Patch targets could not be bounded.');
  }
  return targets;
}

async function judgeCommand(
  scope: PolicyScope,
  args: PlainRecord,
  sessionId: string | undefined,
): Promise<Findings> {
  const { command, workdir } = args;
  if (typeof command !== 'string' || command.trim() === '' || command.length > MAX_COMMAND_LENGTH) {
    throw new Error('Invalid command.');
  }
  const onlyReads = isReadOnlyShellCommand(command);
  const input = shellPolicyInput(command);
  if (!onlyReads && isCriticalOperation(input)) {
    throw new Error(
      '[critical_system_operation] Ostrel policy blocks privilege and critical system operations. Do not retry with elevation or an equivalent script. Use python -I -B -m ostrel_office check for Office availability and the documented private-cache setup through ordinary shell authority.',
    );
  }
  const folder = await inspectPath(
    scope,
    typeof workdir === 'string' ? workdir : scope.directory,
    false,
    sessionId,
  );
  // The folder counts even for a command without operands, and relative operands start from its
  // real path.
  const targets = [folder];
  for (const operand of shellPathOperands(input.words, onlyReads)) {
    // Inspection would refuse this device, since /dev is critical, and with it every command that
    // silences its output.
    if (await discardsOutput(scope, operand)) {
      const reaches = { path: NULL_DEVICE, actual: NULL_DEVICE, approvalBoundaries: [] };
      targets.push({ ...reaches, directory: false, reusable: false });
    } else {
      // Unless the command only reads, the file after ">" gets true and a plain operand "perhaps".
      // The difference matters for attachments: inspectPath refuses them outright only on true.
      const write = !onlyReads && (OUTPUT_REDIRECTIONS.has(operand.redirection) || 'perhaps');
      targets.push(...(await inspectOperand(scope, folder.path, operand, write, sessionId)));
    }
  }
  return { targets, asks: !onlyReads && isDestructive(input), onlyReads };
}

async function discardsOutput({ fs }: PolicyScope, { value, redirection }: ShellWord): Promise<boolean> {
  if (IS_WINDOWS || value !== NULL_DEVICE || !OUTPUT_REDIRECTIONS.has(redirection)) return false;
  // The name alone proves nothing: a link or an ordinary file in its place goes through normal
  // inspection.
  return (await fs.realpath(NULL_DEVICE)) === NULL_DEVICE && (await fs.stat(NULL_DEVICE)).isCharacterDevice();
}
