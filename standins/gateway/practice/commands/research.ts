// Other chats, the web, and the two models that an agent can ask.
import { TEMPLATE_CAPABILITY_ID } from '../../../../main/contracts/agents/toolsets.ts';
import { parseJson } from '../../../../main/contracts/values/json.ts';
import { fieldsOf, recordsOf } from '../../../../main/contracts/values/records.ts';
import type { PracticeCall, PracticeCommand } from '../command.ts';
import { list, loadToolset, unquote } from '../product-command.ts';

const answerOf = (result = '') => fieldsOf(parseJson(result));
const resultsOf = (result = '') => recordsOf(answerOf(result)['results']);

/** Searches the chats, and makes one more call on the first that is found. */
function inChat(next: (chatId: unknown, text: string) => PracticeCall): PracticeCommand['calls'] {
  // Until the search has answered, the search is the whole list. A hit adds the second call, made
  // by `next` with the hit's session id. Without a hit there is no second result, which the
  // reports below turn into `NO_CHAT`.
  return ([words = '', text = ''], [search]) => {
    const [found] = resultsOf(search);
    return [
      { tool: 'chat_search', input: { query: unquote(words) } },
      ...(found ? [next(found['sessionId'], text)] : []),
    ];
  };
}
const NO_CHAT = 'I found no such chat in this project.';

export const RESEARCH_COMMANDS: readonly PracticeCommand[] = [
  {
    usage: 'find chats TEXT',
    pattern: /^(?:find|search) (?:my |the )?chats\s+(?:for\s+)?(.+)$/is,
    calls: ([words = '']) => [{ tool: 'chat_search', input: { query: unquote(words) } }],
    // An empty search result gives the `NO_CHAT` sentence in place of a list.
    report: (_words, [search]) =>
      list(
        resultsOf(search).map(({ chat }) => String(chat)),
        NO_CHAT,
      ),
  },
  {
    usage: 'read chat CHAT',
    pattern: /^read (?:the )?chat\s+(.+)$/is,
    calls: inChat((chatId) => ({ tool: 'chat_read', input: { chatId } })),
    // The messages are shown in the reverse of the order they came in, cut to their first lines.
    // If the page holds no messages, its raw text is shown, so an error from the tool still
    // reaches the user. `NO_CHAT` is left for the case where no chat was read.
    report: (_words, [, page]) =>
      list(
        recordsOf(answerOf(page)['messages'])
          .toReversed()
          .map(({ role, text }) => `${String(role)}: ${String(text).split('\n')[0]}`),
        page ?? NO_CHAT,
      ),
  },
  {
    usage: 'tell chat CHAT: MESSAGE',
    pattern: /^(?:tell|message) (?:the )?chat\s+(.+?):\s*(.+)$/is,
    calls: inChat((chatId, message) => ({ tool: 'chat_message', input: { chatId, message } })),
    report: (_words, [, delivery]) => delivery ?? NO_CHAT,
  },
  {
    usage: 'search the web for coffee storage',
    pattern: /^search (?:the )?web\s+(?:for\s+)?(.+)$/is,
    calls: ([query = '']) => [{ tool: 'websearch', input: { query } }],
    // The first hit is the answer. A result that parses but has no hits gets the sentence about
    // coffee, and one that does not parse, such as an error in plain words, is shown as it came.
    report(_words, [search = '']) {
      const [best] = resultsOf(search);
      if (best) return String(best['text']);
      return parseJson(search) ? 'The practice web knows only a little about coffee and cafés.' : search;
    },
  },
  {
    usage: 'fetch URL',
    pattern: /^(?:fetch|read|open)\s+(https?:\/\/\S+)$/i,
    calls: ([url]) => [{ tool: 'webfetch', input: { url } }],
  },
  {
    usage: 'ask the advisor QUESTION',
    pattern: /^ask (?:the )?advisor:?\s+(.+)$/is,
    // The toolset has to be loaded before the advisor is called, so the advice is the second
    // result and the report skips the first.
    calls: ([message]) => [loadToolset(TEMPLATE_CAPABILITY_ID), { tool: 'advisor', input: { message } }],
    report: (_words, [, advice = '']) => advice,
  },
  {
    usage: 'decide ONE or OTHER: TEXT',
    pattern: /^decide\s+(.+?\s+or\s+.+?):\s*(.+)$/is,
    calls([options = '', context]) {
      // Commas and "or" both part the options: "buy, rent or lease" gives the keys buy, rent and
      // lease, with the same words as their values. An option named twice becomes one key.
      const criteria = Object.fromEntries(
        options.split(/\s*,\s*|\s+or\s+/).map((option) => [option, option]),
      );
      return [
        {
          tool: 'decide',
          input: {
            questions: { fit: { type: 'choice', instructions: 'Which fits best?', criteria } },
            context,
          },
        },
      ];
    },
    report(_words, [result = '']) {
      // The key `fit` must be the one under which the question was asked in `calls`. If no choice
      // is found there, the raw result is the reply.
      const { choice, note } = fieldsOf(fieldsOf(answerOf(result)['answers'])['fit']);
      return typeof choice === 'string' ? `The decider chose “${choice}”. ${String(note)}` : result;
    },
  },
];
