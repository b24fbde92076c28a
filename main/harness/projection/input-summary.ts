// The one line in which a chat says what a tool call was asked to do.
import { BROWSER_OPERATION_LABELS } from '../../contracts/agents/browser.ts';
import { shellActivityDescription } from '../../contracts/agents/shell-results.ts';
import { BuiltinSkillIdSchema } from '../../contracts/agents/skill-ids.ts';
import { COMPUTER_TOOL_ACTIONS, type ComputerAction } from '../../contracts/chat/computer-actions.ts';
import { publicSummary } from '../../contracts/safety/public-text.ts';
import { isWholeNumberWithin, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { displayFilename, displayLabels, displayText, joinDisplayDetails } from './display-text.ts';
import { listOf, recordOf, recordsOf, textOf } from './fields.ts';
import { findNativeOpenCodeTool } from './tool-lookup.ts';

/**
 * A `Map` rather than a plain object, because the direction is unchecked input: a word such as
 * `constructor` finds nothing here instead of an inherited member.
 */
const SCROLL_ARROWS: ReadonlyMap<unknown, string> = new Map(
  Object.entries({ up: '↑', down: '↓', left: '←', right: '→' }),
);
const BROWSER_LABELS: ReadonlyMap<unknown, string> = new Map(Object.entries(BROWSER_OPERATION_LABELS));

/**
 * Null and undefined mean different things here. Null says that the tool is known but has nothing
 * to show, and it is returned as is; undefined falls back to the names of the parameters.
 */
export function toolInputSummary(
  tool: string,
  input: PlainRecord,
  metadata: PlainRecord = {},
  output = '',
): string | null {
  const summary = knownToolSummary(tool, input, metadata, output);
  return summary === undefined ? parameterNames(input) : summary;
}

/** Names only: the values of an unknown tool could be anything. */
function parameterNames(input: PlainRecord): string | null {
  // Sorted, so that the line doesn't depend on the order in which the model wrote the keys.
  const names = Object.keys(input).toSorted().slice(0, 32);
  return names.length > 0 ? cutWhole(`Parameters: ${names.join(', ')}`, 4000) : null;
}

/** Undefined when the call has no summary of its own. */
function knownToolSummary(
  tool: string,
  input: PlainRecord,
  metadata: PlainRecord,
  output: string,
): string | null | undefined {
  const action = COMPUTER_TOOL_ACTIONS.get(tool);
  if (action) return computerInputSummary(action, input);
  // The prefix alone isn't enough: the tool must also be a known native one, or it is treated like
  // any other name.
  if (tool.startsWith('xlsx_') && findNativeOpenCodeTool(tool)) {
    // A range wins over a cell, and a cell over `at`. If `at` isn't a string, `displayText` gives
    // null and the detail is left out.
    const place = textOf(input.range) ?? textOf(input.cell) ?? input.at;
    return joinDisplayDetails([
      displayFilename(input.path),
      displayText(input.sheet, 80),
      displayText(place, 40),
    ]);
  }
  switch (tool) {
    case 'invalid': {
      const attempted = textOf(input.tool) ?? 'invalid';
      // Shows the display name of the tool that was attempted. A name that isn't native gives
      // null, so the raw text never reaches the line.
      return attempted === 'invalid' ? null : (findNativeOpenCodeTool(attempted)?.displayName ?? null);
    }
    case 'browser':
      return BROWSER_LABELS.get(recordOf(input.operation)?.kind) ?? null;
    case 'bash':
    case 'execute_code':
    case 'run_script':
      // Built from the call's description, not from its command or code.
      return shellActivityDescription(input.description);
    case 'chat_message':
      return displayText(input.chatId);
    case 'read':
    case 'edit':
    case 'write':
      // Without a path the summary falls back to the parameter names.
      return typeof input.filePath === 'string' ? fileSummary(tool, input) : undefined;
    case 'glob':
    case 'grep':
    case 'list':
      return joinDisplayDetails([
        displayFilename(input.path),
        displayText(input.pattern),
        displayText(input.include),
      ]);
    case 'websearch':
    case 'search_capabilities':
      return displayText(input.query);
    case 'load_connectors':
    case 'load_capabilities': {
      const ids = listOf(input.ids)?.slice(0, 64);
      // Ids with characters outside the pattern, or longer than 160, are left out one by one; the
      // rest are still shown.
      return displayText(ids?.filter((id) => /^[\w:.-]{1,160}$/.test(textOf(id) ?? '')).join(', '));
    }
    case 'apply_patch':
      if (!Array.isArray(metadata.files)) return undefined;
      // A moved file is shown under its new name. Only the first 20 entries are read.
      return joinDisplayDetails(
        recordsOf(metadata.files, 20).map((file) => displayFilename(file.movePath ?? file.filePath)),
      );
    case 'todowrite':
      // The list in the metadata wins over the one the model sent.
      return todoSummary(listOf(metadata.todos ?? input.todos));
    case 'question':
      return listOf(input.questions)?.length.toString();
    case 'webfetch': {
      const url = URL.parse(textOf(input.url) ?? '');
      // Only the origin is shown, without path or query. Other schemes and unreadable addresses
      // fall back to the parameter names.
      return url && /^https?:$/.test(url.protocol) ? publicSummary(url.origin, 240) : undefined;
    }
    case 'skill':
    case 'read_skill_resource':
      if (tool === 'skill' && typeof input.id === 'string') return skillSummary(input.id, output);
      return typeof input.name === 'string' ? publicSummary(input.name, 160) : undefined;
    default:
      return undefined;
  }
}

function fileSummary(tool: string, input: PlainRecord): string | null {
  const window = (tool === 'read' ? ['offset', 'limit'] : []).map((name) => {
    const value = input[name];
    return isWholeNumberWithin(value, 0, Infinity) ? `${name}=${value}` : null;
  });
  return joinDisplayDetails([displayFilename(input.filePath), ...window]);
}

function todoSummary(todos: readonly unknown[] | undefined): string | null {
  if (!todos || todos.length > 1000) return null;
  return `${recordsOf(todos).filter(({ status }) => status === 'completed').length}/${todos.length}`;
}

/**
 * A built-in id is checked with its `builtin:` prefix rewritten to `skill:`, then shown without
 * the part up to the first colon. For other ids the name is taken from the output, which must
 * start with a `Skill:` line; without one the summary is null.
 */
function skillSummary(id: string, output: string): string | null {
  return BuiltinSkillIdSchema.safeParse(id.replace(/^builtin:/, 'skill:')).success
    ? publicSummary(id.slice(id.indexOf(':') + 1), 160)
    : displayText(/^Skill: ([\w-]{1,160})\r?\n/.exec(output)?.[1]);
}

function computerInputSummary(action: ComputerAction, input: PlainRecord): string | null {
  switch (action) {
    case 'open':
      // `Notes.app` becomes `Notes`. The bundle id is used when the name is missing or nothing is
      // left of it.
      return displayFilename(input.name)?.replace(/\.app$/i, '') || displayText(input.bundle_id, 120);
    case 'keys':
      // Takes a ready list of keys, or puts the modifiers before the key: `cmd` and `shift` with
      // `p` give `cmd+shift+p`. If the key is missing too, the list holds undefined and
      // `displayLabels` returns null.
      return displayLabels(listOf(input.keys) ?? [...(listOf(input.modifiers) ?? []), input.key], '+', 80);
    case 'menu':
      return displayLabels(input.path, ' › ', 160);
    case 'scroll':
      return SCROLL_ARROWS.get(input.direction) ?? null;
    default:
      return null;
  }
}
