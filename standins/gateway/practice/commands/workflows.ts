/*
 * Starts workflow runs, lists them, moves them between stages and sets their fields. Launching
 * finds a template and turns "FIELD=VALUE" pairs into entity data. Moving and setting go through
 * `withRun`, which finds a run, fetches its full view and passes both to an action. Names typed by
 * the user are matched against the fetched fields or stages before a change is sent, and an
 * unknown name ends the script with the names that exist.
 */
import { TEMPLATE_CAPABILITY_ID } from '../../../../main/contracts/agents/toolsets.ts';
import { fieldsOf, recordsOf, type PlainRecord } from '../../../../main/contracts/values/records.ts';
import type { PracticeCommand } from '../command.ts';
import { list, loadToolset, product, productCommand, unquote, type Script } from '../product-command.ts';

/**
 * Capitals and quotes around the typed name do not matter. Rows can be fields or stages, since
 * both have a `name`.
 */
const named = (rows: readonly PlainRecord[], name: string) =>
  rows.find((row) => String(row['name']).toLowerCase() === unquote(name).toLowerCase());

const names = (rows: readonly PlainRecord[]) => rows.map(({ name }) => String(name)).join(', ');

/**
 * Typed text has to take the field's type: "12" becomes the number 12, "Yes" becomes true and
 * other words false, and a list gets the text as its one entry. Other types keep the text.
 */
function typed({ type }: PlainRecord, text: string) {
  if (type === 'number') return Number(text);
  return type === 'boolean' ? /^(?:yes|true)$/i.test(text) : type === 'list' ? [text] : text;
}

/** Goes on with the newest run that has these words in it, as `workflow_runs.get` tells it. */
function* withRun(words: string, act: (run: PlainRecord, view: PlainRecord) => Script): Script {
  const query = unquote(words);
  const [found] = recordsOf((yield product('workflow_runs.search', { query }))['workflow_runs']);
  if (!found) return `No open run here matches “${query}”.`;
  const view = yield product('workflow_runs.get', { workflow_run_id: found['workflow_run_id'] });
  // The action gets the run for its ids and revision, and the whole view because the fields and
  // the board lie beside the run, not in it.
  return yield* act(fieldsOf(view['workflow_run']), view);
}

function* launch(templateName = '', details = ''): Script {
  const query = unquote(templateName);
  yield loadToolset(TEMPLATE_CAPABILITY_ID);
  const search = yield { tool: 'ostrel_templates_search', input: { query, type: 'workflow_template' } };
  const [found] = recordsOf(search['items']);
  if (!found) return `No workflow template here matches “${query}”.`;
  const target = { kind: 'workflow_template', workflow_template_id: found['template_id'] };
  const template = yield { tool: 'ostrel_templates_get', input: { target } };
  const fields = recordsOf(fieldsOf(fieldsOf(template['workflow_board'])['entity'])['fields']);
  // The first part is the title and the rest are pairs: "Lot 7, Bags=40" gives the title "Lot 7"
  // and one pair. With no details the title is empty and there are no pairs, so the run is
  // launched without a title of its own.
  const [title = '', ...pairs] = details.split(/\s*,\s*/);
  const values: Record<string, unknown> = {};
  for (const [name = '', text = ''] of pairs.map((pair) => pair.split(/\s*=\s*/))) {
    const field = named(fields, name);
    // This returns before the launch, so a mistyped field name starts no run.
    if (!field) return `It has no field “${name}”, only ${names(fields)}.`;
    // Values are keyed by the field's id, not by the name that the user typed.
    values[String(field['id'])] = typed(field, text);
  }
  // The revision and the content hash come from the fetched template, the one whose fields were
  // just matched.
  yield product('workflow_runs.launch', {
    template_id: found['template_id'],
    expected_revision: template['revision'],
    expected_content_hash: template['content_hash'],
    entity_data: values,
    ...(title && { title: unquote(title) }),
  });
  return `I started a run of “${String(found['title'])}”.`;
}

export const WORKFLOW_COMMANDS: readonly PracticeCommand[] = [
  productCommand(
    'start workflow TEMPLATE: TITLE, FIELD=VALUE',
    String.raw`start (?:a |the )?workflow\s+(.+?)(?::\s*(.+?))?`,
    launch,
  ),
  productCommand(
    'find runs TEXT',
    String.raw`(?:find|list|show) (?:the )?(?:workflow )?runs(?:\s+(.+?))?`,
    function* (words = '') {
      const found = yield product('workflow_runs.search', { query: unquote(words) });
      // A run without a stage name is shown by its title alone.
      const lines = recordsOf(found['workflow_runs']).map(({ title, stage_name: stage }) =>
        [title, stage].filter(Boolean).join(': '),
      );
      return list(lines, 'I found no such run here.');
    },
  ),
  productCommand('move RUN to STAGE', String.raw`move\s+(.+)\s+to\s+(.+?)`, (words = '', stageName = '') =>
    withRun(words, function* (run, view) {
      // The pattern splits at the last "to", so "move Letter to Ana to Done" looks for the run
      // "Letter to Ana" and the stage "Done".
      const stages = recordsOf(fieldsOf(view['workflow_board'])['states']);
      const stage = named(stages, stageName);
      if (!stage) return `It has no stage “${stageName}”, only ${names(stages)}.`;
      // The stage that the run is leaving is sent with its revision, both as `workflow_runs.get`
      // told them.
      yield product('workflow_runs.move', {
        workflow_run_id: run['workflow_run_id'],
        expected_revision: run['revision'],
        from_stage_id: run['stage_id'],
        to_stage_id: stage['id'],
      });
      return `I moved “${String(run['title'])}” to ${String(stage['name'])}.`;
    }),
  ),
  productCommand(
    'set FIELD of RUN to VALUE',
    String.raw`set\s+(.+?)\s+of\s+(.+?)\s+to\s+(.+?)`,
    (name = '', words = '', text = '') =>
      withRun(words, function* (run, view) {
        // These are the run's fields with their current values, and their id is called `field_id`;
        // a template's fields call it `id`.
        const fields = recordsOf(view['fields']);
        const field = named(fields, name);
        if (!field) return `It has no field “${name}”, only ${names(fields)}.`;
        // The old value goes along with the new one, which `typed` has fitted to the field: "40"
        // for a number field is sent as 40.
        yield product('workflow_runs.update_fields', {
          workflow_run_id: run['workflow_run_id'],
          stage_id: run['stage_id'],
          fields: {
            [String(field['field_id'])]: { before: field['value'], after: typed(field, unquote(text)) },
          },
        });
        return `I changed ${String(field['name'])} of “${String(run['title'])}”.`;
      }),
  ),
];
