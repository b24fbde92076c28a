// A small plugin that uses every hook.
import type { Plugin } from '../../main/contracts/engine/plugin.ts';
import { tool } from '../../main/contracts/engine/tool.ts';

export const server: Plugin = async ({ client }) => ({
  tool: {
    greet: tool({
      description: 'Greets.',
      args: { name: tool.schema.string().describe('Whom') },
      // Answers with the names of its arguments, so a test can see that a hook added one without
      // its value appearing in the chat.
      execute: async (args) => `Hello ${args.name}, with ${Object.keys(args).join(' and ')}.`,
    }),
    delegate: tool({
      description: 'Lets a child chat answer.',
      args: { task: tool.schema.string() },
      async execute({ task }, { sessionID }) {
        const { data: child } = await client.session.create({
          body: { parentID: sessionID },
          throwOnError: true,
        });
        // The agent named here decides which tools the child chat is offered.
        const body = { agent: 'explore', parts: [{ type: 'text' as const, text: task }] };
        const { data } = await client.session.prompt({
          path: { id: child?.id ?? '' },
          body,
          throwOnError: true,
        });
        return data?.parts.map((part) => (part.type === 'text' ? part.text : '')).join('') ?? '';
      },
    }),
    hidden: tool({ description: 'Is never offered.', args: {}, execute: async () => 'ran' }),
  },
  'tool.execute.before'({ tool: name }, { args }) {
    // Searches the arguments as JSON, so the word refuses a call of any tool, wherever it stands.
    // The tests expect the text of `recovery` right after the message.
    if (JSON.stringify(args).includes('forbidden')) {
      throw Object.assign(new Error('The policy refuses this.'), { recovery: 'Ask the user.' });
    }
    // Changes the arguments in place, after the check above.
    if (name === 'greet') args['secret'] = 'hidden-argument';
  },
  'tool.execute.after'({ tool: name }, result) {
    if (name === 'greet') result.title = 'Greeted';
  },
  'tool.definition'({ toolID }, definition) {
    if (toolID === 'greet') definition.description += ' Kindly.';
  },
  'shell.env'(_, { env }) {
    // The tests expect the first variable to reach commands, and none whose name begins with
    // `OPENCODE_`.
    Object.assign(env, { FROM_PLUGIN: 'yes', OPENCODE_SMUGGLED: 'no' });
  },
  'chat.message'(_, { parts }) {
    if (parts.some((part) => part.type === 'text' && part.text === 'unprepared'))
      throw new Error('Not prepared.');
  },
  'chat.params'(_, params) {
    params.maxOutputTokens = 1_234;
  },
  'experimental.chat.system.transform'(_, { system }) {
    system.push('From the plugin.');
  },
  'experimental.chat.messages.transform'(_, { messages }) {
    const prompt = messages.map(({ info }) => info).findLast((info) => info.role === 'user');
    // Answers only when asked for a tool by name: false for `hidden`, undefined for others.
    // Listing its keys gives nothing, so an engine that went through the entries would miss the
    // ban.
    if (prompt) prompt.tools = new Proxy({}, { get: (_, name) => (name === 'hidden' ? false : undefined) });
  },
});
