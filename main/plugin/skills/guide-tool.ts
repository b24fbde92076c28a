import { LEARNING_GUIDE_TOOL } from '../../contracts/agents/engine-names.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import type { PluginTool } from '../tools/adapt.ts';
import { GUIDE_SKILL_BODY } from './texts/guide.ts';

const tool: PluginTool = {
  description:
    'Read the Ostrel guide: what each part of the Ostrel app is, where things are, how to do things, and who can do what.',
  args: {},
  async execute(_args, { abort }) {
    abort.throwIfAborted();
    return GUIDE_SKILL_BODY;
  },
};

/** The engine's configuration offers it to the Learning center's guide alone; other chats load the same text as a skill. */
export function createLearningGuideHooks(): Hooks {
  return { tool: { [LEARNING_GUIDE_TOOL]: tool } };
}
