/*
 * Answers who can own work in a project and finds people by name. Both scripts yield product
 * calls, get the fields of the result back at the yield, and return the reply text. The search
 * loads its toolset first, while the member list goes straight to its call.
 */
import { PROJECTS_CAPABILITY_ID } from '../../../../main/contracts/agents/toolsets.ts';
import { recordsOf } from '../../../../main/contracts/values/records.ts';
import type { PracticeCommand } from '../command.ts';
import { list, loadToolset, product, productCommand, unquote, type Script } from '../product-command.ts';

export const PEOPLE_COMMANDS: readonly PracticeCommand[] = [
  productCommand('who works here', 'who (?:works here|is in this project)', function* (): Script {
    const { members } = yield product('projects.members');
    const lines = recordsOf(members).map(
      ({ name, role, you }) => `${String(name)}${you ? ' (you)' : ''}: ${String(role)}`,
    );
    return list(lines, 'Nobody can own work here.');
  }),
  productCommand(
    'find people NAME',
    String.raw`find (?:people|person)\s+(.+?)`,
    function* (words = ''): Script {
      yield loadToolset(PROJECTS_CAPABILITY_ID);
      const { people } = yield product('people.search', { query: unquote(words) });
      // A person without an email is shown by name alone, with no comma left over.
      const lines = recordsOf(people).map(({ name, email }) => [name, email].filter(Boolean).join(', '));
      return list(lines, 'I found nobody of that name.');
    },
  ),
];
