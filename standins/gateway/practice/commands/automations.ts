/*
 * Lets a member run a script, list the automations, automate a template with a check, or hand an
 * automation to somebody. Each command is a generator: it yields a tool call, is resumed with the
 * answer, and returns the closing sentence. The two commands that automate a template share one
 * path, which loads the toolsets, finds the template, creates the automation, tests the check's
 * script and only then attaches it. That order matters, as the later calls need ids and revisions
 * from the earlier answers.
 */
import { AUTOMATIONS_CAPABILITY_ID } from '../../../../main/contracts/agents/toolsets.ts';
import { fieldsOf, recordsOf, type PlainRecord } from '../../../../main/contracts/values/records.ts';
import { connectorId } from '../../../connectors/connector.ts';
import type { PracticeCall, PracticeCommand } from '../command.ts';
import { list, loadToolset, product, unquote } from '../product-command.ts';
import { scriptCommand, type Script } from './connectors.ts';

/**
 * Each unseen note becomes an item with its id as key. With notes 1, 2 and 3 of which 1 and 2 are
 * known, only 3 is returned.
 */
const NEW_NOTES = `const { notes } = await tools.notes_search({});
const known = await seen(notes.map((note) => String(note.id)));
const items = notes
  .filter((note) => !known.includes(String(note.id)))
  .map((note) => ({ key: String(note.id), at: input.now, data: { title: note.title } }));
return { items };`;

/**
 * Gives at most one item, keyed by the meeting, however many lines were spoken, and none for an
 * empty transcript. It reads `input.meeting`, so its test has to name a meeting.
 */
const ANY_SPEECH = `const { lines } = await readTranscript();
const item = { key: input.meeting.meetingId, at: input.now, data: { lines: lines.length } };
return { items: lines.length > 0 ? [item] : [] };`;

/**
 * Product answers carry their result under `data`, so everything read from them goes through here.
 */
const dataOf = (answer: PlainRecord) => fieldsOf(answer['data']);

/** An update must repeat every setting that it does not change. */
function settingsOf(automation: PlainRecord) {
  // The `revision` that was read goes back as `expected_revision`, so pass the automation as the
  // latest answer gave it.
  const { automation_id, revision, template_branch_id, expected_template_revision } = automation;
  const { schedule, active, time_zone, due_after_days, due_day_kind } = automation;
  const ids = { automation_id, expected_revision: revision, template_branch_id, expected_template_revision };
  return { ...ids, schedule, active, time_zone, due_after_days, due_day_kind };
}

/**
 * The first row whose field contains the words wins, whatever the case: `"order"` in quotes finds
 * “Weekly Order List”. Empty words match the first row.
 */
const titled = (rows: unknown, words: string, field = 'title') =>
  recordsOf(rows).find((row) => String(row[field]).toLowerCase().includes(unquote(words).toLowerCase()));

interface CheckedAutomation {
  readonly schedule: PlainRecord;
  readonly script: string;
  /**
   * Capability ids that are loaded along with the toolsets, so that the script can call their
   * tools during its test.
   */
  readonly connectors?: readonly string[];
  /**
   * What the test run gets as `check_test`; without it, the id of the new automation is used.
   */
  readonly test?: PlainRecord;
}

/** Automates a template and gives it a tested check. Returns why not, or null. */
function* automate(
  title: string,
  { schedule, script, connectors = [], test }: CheckedAutomation,
): Generator<PracticeCall, string | null, PlainRecord> {
  const toolsets = [`toolset:${AUTOMATIONS_CAPABILITY_ID}`, 'toolset:ostrel.templates'];
  yield { tool: 'load_capabilities', input: { ids: [...connectors, ...toolsets] } };
  const found = dataOf(yield { tool: 'ostrel_templates_search', input: { query: unquote(title) } });
  // The search may return several templates, so the title is matched once more here.
  const template = titled(found['items'], title);
  if (!template) return 'I found no such template.';
  const { automation } = dataOf(
    yield product('automations.create', {
      template_branch_id: template['branch_id'],
      expected_template_revision: template['revision'],
      schedule,
    }),
  );
  const settings = settingsOf(fieldsOf(automation));
  // The default needs the id from the create call, so the test cannot come before it.
  const checkTest = test ?? { automation_id: settings.automation_id };
  // The automation exists by now, but without a check. If this call answers with an error, the
  // script stops here and the update below is not made.
  yield {
    tool: 'execute_code',
    input: { description: 'Testing the check', code: script, check_test: checkTest },
  };
  // Attaches the very script that was just tested, and repeats the other settings because an
  // update needs them all.
  yield product('automations.update', { ...settings, check: { script, mode: 'batch', on_failure: 'skip' } });
  return null;
}

export const AUTOMATION_COMMANDS: readonly PracticeCommand[] = [
  scriptCommand('script CODE', String.raw`script\s+(.+)`, function* (code = ''): Script {
    const { value } = yield { tool: 'execute_code', input: { description: 'Running your script', code } };
    return `The script returned ${JSON.stringify(value)}`;
  }),
  scriptCommand('automations', String.raw`(?:list |show )?(?:my )?automations`, function* (): Script {
    yield loadToolset(AUTOMATIONS_CAPABILITY_ID);
    const { automations } = dataOf(yield product('automations.search'));
    return list(
      recordsOf(automations).map(({ title }) => String(title)),
      'Nothing starts by itself here.',
    );
  }),
  scriptCommand(
    'watch notes with TEMPLATE',
    String.raw`watch (?:my )?notes with\s+(.+?)`,
    function* (title = ''): Script {
      // The current minute becomes the minute of every hour: at 14:37 the expression is `37 * * *
      // *`.
      const schedule = { kind: 'cron', expression: `${new Date().getMinutes()} * * * *` };
      const connectors = [`connector:${connectorId({ key: 'notes' })}`];
      const failure = yield* automate(title, { schedule, script: NEW_NOTES, connectors });
      return failure ?? 'Every hour a check looks for new notes, and starts one task when there are any.';
    },
  ),
  scriptCommand(
    'after meetings run TEMPLATE',
    String.raw`after (?:each |every )?meetings?,? run\s+(.+?)`,
    function* (title = ''): Script {
      const { meetings } = dataOf(yield product('meetings.find'));
      // The check reads a transcript, so only a meeting whose transcript is ready can serve as its
      // test.
      const sample = recordsOf(meetings).find(({ transcript }) => transcript === 'ready');
      if (!sample) return 'Record a meeting first, so that I can test the check with it.';
      const test = { meeting_id: sample['meetingId'] };
      const failure = yield* automate(title, {
        schedule: { kind: 'after_meeting' },
        script: ANY_SPEECH,
        test,
      });
      return failure ?? 'After each recorded meeting in which something was said, one task starts.';
    },
  ),
  scriptCommand(
    'let NAME run AUTOMATION',
    String.raw`let\s+(.+?)\s+run\s+(.+?)`,
    function* (name = '', title = ''): Script {
      yield loadToolset(AUTOMATIONS_CAPABILITY_ID);
      const automation = titled(dataOf(yield product('automations.search'))['automations'], title);
      if (!automation) return 'I found no such automation.';
      const member = titled(dataOf(yield product('projects.members'))['members'], name, 'name');
      if (!member) return 'Nobody of that name works in this project.';
      // The update takes the member's id, so the name is looked up among the project's members
      // first.
      const runner = { mode: 'one_person', user_id: member['user_id'] };
      yield product('automations.update', { ...settingsOf(automation), who_runs: runner });
      return `${String(member['name'])} runs it from now on, once they have approved it.`;
    },
  ),
];
