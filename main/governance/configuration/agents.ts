/*
 * Defines the engine's agents, their prompts and what each may do. The working agents share one
 * primary prompt built from the member's name and ask through the policy permission. The hidden
 * agents have fixed prompts and a closed list of tools. The compiler passes in the selected and
 * the small model, either of which may be missing; an agent without a suitable one gets no `model`
 * key.
 */
import {
  LEARNING_GUIDE_AGENT,
  LEARNING_GUIDE_TOOL,
  PROJECT_MEMORY_AGENT,
  PDF_READER_AGENT,
  POLICY_PERMISSION,
} from '../../contracts/agents/engine-names.ts';
import {
  LEARNING_GUIDE_AGENT_PROMPT,
  PDF_READER_AGENT_PROMPT,
  PROJECT_MEMORY_AGENT_PROMPT,
} from '../prompts/hidden-agents.ts';
import { primaryPrompt } from '../prompts/primary.ts';
import type { GovernedModelRoute } from '../records/models.ts';

const EXPLORE_AGENT_DESCRIPTION =
  'A fast agent for finding information in the workspace: files by name pattern, keywords in documents, or answers ' +
  'to questions about the files of a folder. Tell it how thorough to be: "quick", "medium" or "very thorough".';

/**
 * The provider's key and our id, as in `house/<id>`, not the upstream name.
 */
export function modelReference({ providerKey, id }: GovernedModelRoute): string {
  return `${providerKey}/${id}`;
}

export function compileAgents(
  userName: string | null | undefined,
  selected: GovernedModelRoute | undefined,
  small: GovernedModelRoute | undefined,
) {
  const prompt = primaryPrompt(userName);
  const mayAsk = { [POLICY_PERMISSION]: 'ask' };
  // Order matters, as the last matching key wins: '*' denies first, then the listed tools are
  // allowed. Put last, '*' would take them away again.
  const only = (tools: readonly string[], approvals: 'ask' | 'deny') => ({
    '*': 'deny',
    ...Object.fromEntries(tools.map((tool) => [tool, 'allow'])),
    external_directory: 'deny',
    [POLICY_PERMISSION]: approvals,
  });
  const titleModel = small ?? selected;
  // The PDF reader needs tools and image input. A small model that lacks either is passed over,
  // and the agent then names no model.
  const pdfModel = small?.supportsTools && small.inputModalities.includes('image') ? small : undefined;
  return {
    build: { prompt, permission: mayAsk },
    plan: { prompt, permission: mayAsk },
    // With the same tool list as its parent it reuses the parent's cached prompt; the plugin refuses these two.
    general: { prompt, permission: { ...mayAsk, question: 'allow', todowrite: 'allow' } },
    explore: { description: EXPLORE_AGENT_DESCRIPTION, permission: mayAsk },
    ...(titleModel && { title: { model: modelReference(titleModel) } }),
    [PROJECT_MEMORY_AGENT]: {
      mode: 'primary',
      hidden: true,
      description: "Consolidates a project's shared memory files.",
      prompt: PROJECT_MEMORY_AGENT_PROMPT,
      permission: only(['read', 'list', 'glob', 'grep', 'edit', 'write'], 'deny'),
    },
    [PDF_READER_AGENT]: {
      mode: 'subagent',
      hidden: true,
      description: 'Transcribes PDF pages to a markdown file, one page at a time, and replies with one line.',
      prompt: PDF_READER_AGENT_PROMPT,
      ...(pdfModel && { model: modelReference(pdfModel) }),
      permission: only(['read_media', 'read', 'edit', 'write'], 'ask'),
    },
    [LEARNING_GUIDE_AGENT]: {
      mode: 'primary',
      hidden: true,
      description: "Explains Ostrel's concepts in the Learning center.",
      prompt: LEARNING_GUIDE_AGENT_PROMPT,
      permission: only([LEARNING_GUIDE_TOOL], 'deny'),
    },
  };
}
