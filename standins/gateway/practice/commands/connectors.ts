/*
 * Searches, opens and adds notes and fetches handbook pages through connectors, and supplies the
 * script wrapper that other command files use too. A connector command first loads its connector
 * and then hands control to its own script. After each call the output is merged into one record,
 * which either resumes the script or, if it shows a failure, becomes the closing sentence.
 */
import { parseJson } from '../../../../main/contracts/values/json.ts';
import { fieldsOf, itemsOf, recordsOf, type PlainRecord } from '../../../../main/contracts/values/records.ts';
import { connectorId } from '../../../connectors/connector.ts';
import type { PracticeCall, PracticeCommand } from '../command.ts';
import { list, replayedCommand, unquote } from '../product-command.ts';

/** Yields each call, is resumed with all JSON in that call's output, and returns what the model says at the end. */
export type Script = Generator<PracticeCall, string, PlainRecord>;

/** Loads the connector first. */
function connectorCommand(
  key: string,
  usage: string,
  source: string,
  script: (...words: string[]) => Script,
): PracticeCommand {
  // The connector's tools are called only after this load has answered; if it fails, the command's
  // own script never starts.
  return scriptCommand(usage, source, function* (...words) {
    yield { tool: 'load_capabilities', input: { ids: [`connector:${connectorId({ key })}`] } };
    return yield* script(...words);
  });
}

/** Stops at the first call that fails, and says why. */
export function scriptCommand(
  usage: string,
  source: string,
  script: (...words: string[]) => Script,
): PracticeCommand {
  return replayedCommand(usage, source, script, (result) => {
    // Output can consist of several parts with a blank line between them. Their fields are merged,
    // and a later part overrides an earlier one: `{"a":1}` and `{"a":2,"b":3}` give a = 2 and b =
    // 3.
    const answer: PlainRecord = Object.assign(
      {},
      ...result.split('\n\n').map((part) => fieldsOf(parseJson(part))),
    );
    const failure = failureOf(answer, result);
    // A string in place of a record is what ends the command.
    return failure === undefined ? answer : `That did not work. ${failure}`;
  });
}

function failureOf(answer: PlainRecord, result: string): string | undefined {
  // An answer with `results`, as loading gives, is judged by the first entry; any other by its own
  // fields.
  const [loaded] = recordsOf(answer['results']);
  const { error, isError, content } = loaded ?? answer;
  if (error !== undefined) return String(fieldsOf(error)['message']);
  if (isError === true) return String(recordsOf(content)[0]?.['text']);
  // No fields at all means that the output was plain text, which is then itself the reason.
  return Object.keys(answer).length === 0 ? result : undefined;
}

/**
 * Takes a list of attachments, a single one or none, and gives an empty string for none. The angle
 * brackets keep a path with spaces whole in the Markdown link.
 */
export function savedFiles({ attachments }: PlainRecord): string {
  return recordsOf(Array.isArray(attachments) ? attachments : attachments ? [attachments] : [])
    .map(({ filename, path }) => `\n\nI saved [${String(filename)}](<${String(path)}>).`)
    .join('');
}

export const CONNECTOR_COMMANDS: readonly PracticeCommand[] = [
  connectorCommand(
    'notes',
    'find notes TEXT',
    String.raw`(?:find|list|show) (?:my )?notes(?:\s+(.+?))?`,
    function* (words = ''): Script {
      const { notes } = yield { tool: 'notes_search', input: { query: unquote(words) } };
      return list(
        recordsOf(notes).map(({ title }) => String(title)),
        'I found no such note.',
      );
    },
  ),
  connectorCommand(
    'notes',
    'open note TITLE',
    String.raw`open (?:the )?note\s+(.+?)`,
    function* (words = ''): Script {
      // Reading needs an id, so the title is searched for first and the first hit is opened.
      const [found] = recordsOf((yield { tool: 'notes_search', input: { query: unquote(words) } })['notes']);
      if (!found) return 'I found no such note.';
      const note = yield { tool: 'notes_read', input: { id: found['id'] } };
      return `${String(note['text'])}${savedFiles(note)}`;
    },
  ),
  connectorCommand(
    'notes',
    'add note TITLE: TEXT',
    String.raw`add (?:a )?note\s+(.+?)(?::\s*(.+))?`,
    function* (title = '', text = ''): Script {
      const note = yield { tool: 'notes_create', input: { title: unquote(title), text } };
      return `I added the note “${String(note['title'])}”.`;
    },
  ),
  connectorCommand(
    'handbook',
    'handbook PAGE',
    String.raw`handbook(?:\s+(\w+))?`,
    function* (page = ''): Script {
      // `savedFiles` starts each link with a blank line, which is trimmed because nothing precedes
      // it here.
      if (page !== '') return savedFiles(yield { tool: 'handbook_get_page', input: { page } }).trim();
      const { pages } = yield { tool: 'handbook_list_pages', input: {} };
      return list(itemsOf(pages).map(String), 'The handbook is empty.');
    },
  ),
];
