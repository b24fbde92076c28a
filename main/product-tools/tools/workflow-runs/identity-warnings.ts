/*
 * Turns the identity match of a launch into short sentences for the agent. Notes on a matched item
 * come first and the archived notice last, so the final cut to MAX_WARNINGS drops from the end.
 * Name lists are fitted to the length limit beforehand, because the general cut could split a
 * name.
 */
import type { WorkflowIdentityMatch } from '../../../contracts/boards/responses.ts';
import { cutText, cutWhole } from '../../../contracts/values/text.ts';
import { MAX_WARNING_LENGTH, MAX_WARNINGS } from '../../envelope.ts';

const shownValue = (value: unknown) => cutWhole(JSON.stringify(value), 200);

/** What an agent should know when a launch met an item with the same identity. */
export function workflowIdentityWarnings(match: WorkflowIdentityMatch = {}): string[] {
  const { matchedExisting, archivedMatch, filled = [], notFilled = [], differing = [] } = match;
  const warnings: string[] = [];
  if (matchedExisting) {
    warnings.push(
      'An item with the same identity already existed, so no new item was created. The returned workflow_run_id is that existing item.',
      ...nameList('Empty fields filled from your data: ', filled),
      ...nameList('You cannot edit that item, so these empty fields were not filled: ', notFilled),
      ...differing
        .slice(0, 5)
        .map(
          ({ field, existing, yours }) =>
            `${field} differs and was not changed: existing ${shownValue(existing)}, yours ${shownValue(yours)}.`,
        ),
    );
  }
  if (archivedMatch)
    warnings.push(`An archived item (${archivedMatch}) has the same identity; a new item was created.`);
  return warnings.slice(0, MAX_WARNINGS).map((warning) => cutText(warning, MAX_WARNING_LENGTH));
}

/** Ends after a whole name: a warning over the limit would fail a launch that was saved. */
function nameList(lead: string, names: readonly string[]): string[] {
  if (names.length === 0) return [];
  const whole = `${lead}${names.join(', ')}.`;
  if (whole.length <= MAX_WARNING_LENGTH) return [whole];
  let text = lead;
  for (const name of names) {
    // The three reserved characters are the comma and space after the name plus the closing
    // ellipsis. With a limit of 100, a text of 90 takes a name of 7 but not one of 8.
    if (text.length + name.length + ', …'.length > MAX_WARNING_LENGTH) break;
    text += `${name}, `;
  }
  return [`${text}…`];
}
