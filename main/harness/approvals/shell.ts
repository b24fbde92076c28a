// A command line as the items of an approval card.
import {
  ApprovalShellActionSchema,
  ApprovalShellEntryLabelSchema,
  type ApprovalPresentation,
  type ApprovalShellEntry,
} from '../../contracts/agents/approval-card.ts';
import { redactCredentialLikeValues } from '../../contracts/safety/credentials.ts';
import { cutWhole, revealBidi } from '../../contracts/values/text.ts';
import { basename } from '../projection/display-text.ts';
import { filledText, listOf, recordOf, recordsOf } from '../projection/fields.ts';
import { operationFromTokens, type Operand, type ShellOperation } from './shell-operations.ts';
import { hasShellEffects, splitShellSegments, tokenizeShell } from './shell-syntax.ts';
import { CardText, MAX_CARD_TEXT, safeLabel, scriptRedaction, visibleSpace } from './value-safety.ts';

const MAX_COMMANDS = 16;
const MAX_ENTRIES = 16;
/**
 * For these actions the engine's facts name what is affected in a "targets" list, and
 * statedOperation refuses them when it is empty.
 */
const TARGET_ACTIONS: ReadonlySet<string> = new Set(['create_directory', 'delete', 'make_executable']);

interface Command {
  readonly text: string;
  readonly operation: ShellOperation | undefined;
}

/** `facts` are those that an engine may send along with its request; without them the text is analysed. */
export function shellPresentation(lines: readonly string[], facts: unknown): ApprovalPresentation | null {
  const stated = commandsFromFacts(facts, lines);
  // The redaction is derived from all lines joined, not from each command on its own.
  const text = new CardText(scriptRedaction(lines.join('\n')));
  // Stated facts take precedence over the analysis. Only without them is a line such as "a && b"
  // split into two items.
  const items = text
    .first(stated.length > 0 ? stated : lines.flatMap(splitShellSegments).map(analyse), MAX_COMMANDS)
    .map((command) => ({
      command: text.label(command.text) || '[command redacted]',
      action: command.operation?.action ?? null,
      entries: shownOperands(command.operation?.operands ?? [], text).map((operand) =>
        shellEntry(operand, text),
      ),
    }));
  // With no command to show there is no shell card at all, rather than an empty one.
  return items.length > 0 ? { type: 'shell', items, truncated: text.truncated } : null;
}

/** The whole command in pieces that fit a pattern; joined, they read as the command. */
export function commandPieces(command: string): string[] {
  const pieces: string[] = [];
  // Redaction sees the whole command before any cutting, since a cut could split a value so that
  // neither half is recognised.
  for (let rest = scriptRedaction(command)(command).trim(); rest !== '';) {
    // When the rest is too long, the cut moves back to the last place between two characters that
    // are not white space, at least 513 code units in. Excluding a low surrogate as the next
    // character keeps a pair together.
    let piece = cutWhole(rest, MAX_CARD_TEXT);
    // A pattern is trimmed, so cut inside a word; where there is none near, make the white space visible.
    if (piece !== rest) piece = /^[^]{512,}\S(?=[^\s\udc00-\udfff])/.exec(piece)?.[0] ?? piece;
    // The raw piece is measured before its edges are rewritten, so nothing is skipped or repeated.
    rest = rest.slice(piece.length);
    pieces.push(redactCredentialLikeValues(piece.replaceAll(/^\s|\s$/g, visibleSpace)));
  }
  // Rewriting the edges or redacting again can lengthen a piece, hence the second cut.
  return pieces.map((piece) => cutWhole(piece, MAX_CARD_TEXT));
}

/** A command that redirects or substitutes gets no name: "echo" would make it look harmless. */
function analyse(text: string): Command {
  // An open quote also leaves the tokens undefined. The command then keeps its text on the card
  // but has no action.
  const tokens = hasShellEffects(text) ? undefined : tokenizeShell(text);
  return { text, operation: tokens && operationFromTokens(tokens) };
}

/** The destination stays when the sources are too many. */
function shownOperands(operands: readonly Operand[], text: CardText): readonly Operand[] {
  const shown = text.first(operands, MAX_ENTRIES);
  // With 20 sources and a destination, the first 16 operands are all sources; the sixteenth gives
  // way to the destination, leaving 15 sources. With no operands the last is undefined, and the
  // replacement, which would throw on an empty list, is not tried.
  const last = operands.at(-1);
  return last?.label === 'to' || last?.label === 'link' ? shown.with(-1, last) : shown;
}

function shellEntry({ value, label, name }: Operand, text: CardText): ApprovalShellEntry {
  // A plain word such as "src" counts as text unless the operand carries a name; a slash or
  // backslash is enough to make it a path. The url label is tested first because addresses contain
  // slashes too.
  const format = label === 'url' ? 'url' : name !== undefined || /[\\/]/.test(value) ? 'path' : 'text';
  return {
    label,
    name: (format === 'path' && safeLabel(revealBidi(name ?? basename(value)), 160)) || null,
    value: (format === 'url' ? text.address(value) : text.label(value)) || '[redacted]',
    format,
  };
}

function commandsFromFacts(facts: unknown, lines: readonly string[]): Command[] {
  // The facts come in three shapes: items that carry their own command text, operations matched to
  // the lines by position, or a single operation, which then belongs to the first line.
  const { items, operations } = recordOf(facts) ?? {};
  const listed = recordsOf(items).flatMap(({ command, operation }) => {
    const text = filledText(command);
    return text ? { text, operation: statedOperation(operation) } : [];
  });
  if (listed.length > 0) return listed;
  const stated = (listOf(operations) ?? [facts]).map(statedOperation);
  // A command whose facts are missing is still shown.
  return stated.some(Boolean) ? lines.map((text, index) => ({ text, operation: stated[index] })) : [];
}

function statedOperation(facts: unknown): ShellOperation | undefined {
  const { entries, source, destination, targets, ...rest } = recordOf(facts) ?? {};
  const action = ApprovalShellActionSchema.safeParse(rest.action).data;
  if (!action) return undefined;
  // Explicit entries win over the fields specific to an action. An action with neither keeps this
  // empty list and is still accepted without operands.
  let operands: (Operand | undefined)[] = [];
  if (Array.isArray(entries))
    operands = entries.map((entry) => statedOperand(entry, 'value', recordOf(entry)?.label));
  else if (action === 'copy')
    operands = [statedOperand(source, 'path', 'from'), statedOperand(destination, 'path', 'to')];
  else if (TARGET_ACTIONS.has(action)) {
    operands = (listOf(targets) ?? []).map((target) => statedOperand(target, 'path', null));
    if (operands.length === 0) return undefined;
  }
  // One unreadable operand discards the whole operation, so the card does not show a partial list
  // as if it were complete.
  return operands.every((operand) => operand !== undefined) ? { action, operands } : undefined;
}

function statedOperand(entry: unknown, field: string, given: unknown): Operand | undefined {
  const value = filledText(recordOf(entry)?.[field]);
  // An absent label becomes null, which is valid. Undefined here means that the label was given
  // but is unknown, and the operand is refused.
  const label = ApprovalShellEntryLabelSchema.nullable().safeParse(given ?? null).data;
  return value && label !== undefined ? { value, label, name: filledText(recordOf(entry)?.name) } : undefined;
}
