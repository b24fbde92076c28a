// Apart from messages.ts: the first screen needs these, and none of the schemas of a message.
import { z } from 'zod';
import { trimmedText } from '../values/trimmed-text.ts';

/** The longest text of a message part or prompt. */
export const MAX_PART_TEXT_LENGTH = 2_000_000;
export const BoundedPartTextSchema = z.string().max(MAX_PART_TEXT_LENGTH);
export const AgentNameSchema = trimmedText(120);

/** The text of the prompt that continues a chat after a usage limit paused it. */
export const QUOTA_RECOVERY_TEXT = 'Continue after quota pause.';
