// The agent's browser. "shop.test" is the practice web site.
import { parseJson } from '../../../../main/contracts/values/json.ts';
import { fieldsOf, recordsOf } from '../../../../main/contracts/values/records.ts';
import type { PracticeCall, PracticeCommand } from '../command.ts';
import { list, unquote } from '../product-command.ts';

type Operation = Readonly<Record<string, unknown>>;

/**
 * The default stands for a call that has not been made yet, since `calls` is also asked before
 * there are any results.
 */
const answerOf = (result = '') => fieldsOf(parseJson(result));
const call = (operation: Operation): PracticeCall => ({ tool: 'browser', input: { operation } });

/** Finds the control with this name in the newest tab, and does one thing with it. */
function onControl(
  usage: string,
  pattern: RegExp,
  operation: (words: readonly string[], overview: Operation) => Operation,
  done: (answer: Operation, name: string) => string,
): PracticeCommand {
  // Both functions below read the same results by position: the tabs first, then the snapshot,
  // then the answer to the operation.
  return {
    usage,
    pattern,
    // The list grows as results come in: with none it holds only `tabs`, with an open tab also
    // `snapshot`, and with a matching control also the operation. When nothing is added, the
    // command is over.
    calls(words, [tabs, snapshot]) {
      // The last tab in the list counts as the newest.
      const tabId = recordsOf(answerOf(tabs)['tabs']).at(-1)?.['id'];
      // The snapshot is already narrowed by the query, so its first node is taken.
      const [control] = recordsOf(answerOf(snapshot)['nodes']);
      const query = unquote(words[0] ?? '');
      return [
        call({ kind: 'tabs' }),
        ...(tabId ? [call({ kind: 'snapshot', tabId, query, interactiveOnly: true })] : []),
        ...(control ? [call({ ...operation(words, answerOf(tabs)), tabId, ref: control['ref'] })] : []),
      ];
    },
    report([name = ''], results) {
      const last = results.at(-1) ?? '';
      // Output that is not JSON is a message in plain words, and is passed on as it stands.
      if (parseJson(last) === undefined) return last;
      // The number of results tells how far the command came: one means that no tab was found to
      // take a snapshot of, two that the snapshot held no such control.
      if (results.length === 1) return 'No tab is open. Say `browse shop.test` first.';
      return results.length === 2
        ? `The page has no “${unquote(name)}”.`
        : done(answerOf(last), unquote(name));
    },
  };
}

export const BROWSER_COMMANDS: readonly PracticeCommand[] = [
  {
    usage: 'preview FILE.html',
    pattern: /^preview\s+(.+\.html?)$/i,
    calls: ([path]) => [call({ kind: 'preview', path })],
    // Without a tab id the preview did not open, and the tool's own words say why.
    report: ([path], [opened = '']) => (answerOf(opened)['tabId'] ? `The browser shows ${path}.` : opened),
  },
  {
    usage: 'browse shop.test/order',
    pattern: /^browse\s+(?:to\s+)?(\S+)$/i,
    calls([address = ''], [opened]) {
      const { tabId } = answerOf(opened);
      const url = address.includes('://') ? address : `http://${address}`;
      // The snapshot needs the id of the opened tab, so it is added only after the first answer.
      return [call({ kind: 'open', url }), ...(tabId ? [call({ kind: 'snapshot', tabId })] : [])];
    },
    report(_words, [opened = '', snapshot]) {
      const { title, nodes, signIn } = answerOf(snapshot);
      if (signIn) return 'This site asks for a login. Please sign in in the browser.';
      // Without a title there is no page to describe, so the raw output is shown: the snapshot's,
      // or that of opening if no snapshot was made.
      if (typeof title !== 'string') return snapshot ?? opened;
      // Only what a member can click or fill is offered; headings and plain text are left out.
      const controls = recordsOf(nodes).filter(({ role }) =>
        /^(?:link|button|textbox|combobox)$/.test(String(role)),
      );
      const names = controls.map(({ name }) => String(name));
      return `“${title}” is open. It offers:\n\n${list(names, 'nothing to click')}`;
    },
  },
  onControl(
    'click LINK_OR_BUTTON',
    /^click\s+(?:on\s+)?(.+)$/i,
    () => ({ kind: 'click' }),
    (_answer, name) => `Clicked “${name}”.`,
  ),
  onControl(
    'fill FIELD with TEXT',
    /^fill\s+(?:in\s+)?(.+?)\s+with\s+(.+)$/is,
    ([, text]) => ({ kind: 'fill', text }),
    (_answer, name) => `Filled in “${name}”.`,
  ),
  onControl(
    'set MENU to OPTION on the page',
    /^set\s+(.+?)\s+to\s+(.+?)\s+on the page$/i,
    ([, label]) => ({ kind: 'select', label }),
    (_answer, name) => `Set “${name}”.`,
  ),
  onControl(
    'download LINK',
    /^download\s+(.+)$/i,
    () => ({ kind: 'click', waitForDownload: true }),
    ({ download }) => {
      const { status, filename } = fieldsOf(download);
      return status === 'completed'
        ? `Downloaded ${String(filename)}.`
        : `The download is ${String(status)}.`;
    },
  ),
  onControl(
    'upload the download to FIELD',
    /^upload (?:the |that )?download to\s+(.+)$/i,
    (_words, { downloads }) => {
      // The downloads come with the answer to `tabs`. The search runs from the end, so a later
      // download that did not complete is passed over for the last one that did.
      const newest = recordsOf(downloads).findLast(({ status }) => status === 'completed');
      return { kind: 'upload', attachmentHandleId: newest?.['attachmentHandleId'] };
    },
    (_answer, name) => `Put the file into “${name}”.`,
  ),
];
