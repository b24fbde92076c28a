import { hasDuplicates } from '../../values/distinct.ts';
import { nullable } from '../../values/field-kit.ts';
import { boundedText, flag, invalid, listOf, strictRecord } from '../../values/strict-records.ts';

/** The search draws these ids itself. */
const SELECTION_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
const PRINTABLE = /^[^\0-\x1f\x7f]*$/;

function printable(longest: number) {
  return boundedText('local skill metadata', longest, 0, PRINTABLE);
}

const readDiscovery = strictRecord('local skill metadata', {
  skills: listOf(
    'local skill discovery',
    500,
    strictRecord('local skill metadata', {
      /** By this id the member's choice is imported. */
      id: boundedText('local skill selection', 36, 36, SELECTION_PATTERN),
      name: printable(256),
      description: printable(1024),
      location: printable(1024),
      /** Why the skill cannot be imported. */
      problem: nullable(printable(2048)),
    }),
  ),
  /** The search stopped at one of its limits. */
  truncated: flag('local skill discovery'),
  cancelled: flag('local skill discovery'),
});
export type LocalSkillDiscovery = ReturnType<typeof readDiscovery>;

/** The skills found in the folders of this computer. */
export function parseLocalSkillDiscovery(value: unknown): LocalSkillDiscovery {
  const discovery = readDiscovery(value);
  if (hasDuplicates(discovery.skills.map(({ id }) => id))) throw invalid('local skill selection');
  return discovery;
}
