/*
 * Adjusts two texts of the engine before a model reads them. Title prompts gain rules on language
 * and unreadable attachments, and the environment text gets the model's display name and loses a
 * misleading root line. Text that doesn't have the expected wording passes through unchanged.
 */
import type { EngineModel } from '../../contracts/engine/parts.ts';
import { cutWhole } from '../../contracts/values/text.ts';

const TITLE_LANGUAGE_RULE =
  "The examples above are in English; always write the title in the language of the user's message.";
const TITLE_ATTACHMENT_RULE = `If the message has a line starting with "ERROR: Cannot read", it only means you can't open that attachment and is not from the user: name the chat from the user's words and the file name, never from the error.`;

export function withTitleRules(prompt: string, language: string | undefined): string {
  // The language rule marks a prompt that has been extended, so a second pass adds nothing.
  if (prompt.includes(TITLE_LANGUAGE_RULE)) return prompt;
  const detected = language ? [`The user's message is in ${language}: write the title in ${language}.`] : [];
  return [prompt.trimEnd(), TITLE_LANGUAGE_RULE, TITLE_ATTACHMENT_RULE, ...detected, ''].join('\n');
}

/** The engine knows a model only by its route, a UUID, and calls "/" the root of any folder outside a repository. */
export function correctRuntimeEnvironment(text: string, { name, providerID, api }: EngineModel): string {
  // Joins the name into one line, since a line break in it would start a new line of the prompt.
  const displayName = cutWhole(name.replaceAll(/\s+/g, ' ').trim(), 160);
  const opening = 'You are powered by the model named';
  const byRoute = `${opening} ${api.id}. The exact model ID is ${providerID}/${api.id}\n`;
  // A replacement function inserts the name literally, where a plain string would give sequences
  // such as $& a special meaning.
  const named = displayName === '' ? text : text.replace(byRoute, () => `${opening} ${displayName}.\n`);
  // The line break right after the slash is part of the pattern, so a root such as /home/work
  // stays.
  return named.replace(/^ {2}Workspace root folder: \/\n/m, '');
}
