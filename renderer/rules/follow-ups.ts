import { isPlainRecord } from '../../main/contracts/values/records.ts';
import { cutWhole } from '../../main/contracts/values/text.ts';

type FollowUpStep =
  | { readonly type: 'continue_conversation'; readonly message: string }
  | { readonly type: 'open_url'; readonly url: string };

const MAX_STEPS = 4;
const MAX_MESSAGE_LENGTH = 2000;

/**
 * The steps that an answer offers. Its definition was written by an agent: what cannot be offered is left out, and only
 * an answer without any definition gets the fallback.
 */
export function followUpSteps(definition: unknown, fallback: string): readonly FollowUpStep[] {
  if (definition === null || definition === undefined) {
    return fallback === '' ? [] : [{ type: 'continue_conversation', message: fallback }];
  }
  const steps = isPlainRecord(definition) ? definition['steps'] : undefined;
  return Array.isArray(steps) ? steps.slice(0, MAX_STEPS).flatMap(readStep) : [];
}

function readStep(step: unknown): readonly FollowUpStep[] {
  if (!isPlainRecord(step)) return [];
  const { type, message, url } = step;
  if (type === 'continue_conversation' && typeof message === 'string' && message.trim() !== '') {
    return [{ type, message: cutWhole(message, MAX_MESSAGE_LENGTH) }];
  }
  return type === 'open_url' && typeof url === 'string' && url.startsWith('https://') ? [{ type, url }] : [];
}
