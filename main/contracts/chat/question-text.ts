import { z } from 'zod';

/** The longest header, question, option or answer of an agent question. */
export const QUESTION_TEXT_MAX_LENGTH = 8000;

export const QuestionAnswerTextSchema = z
  .string()
  .min(1)
  .max(QUESTION_TEXT_MAX_LENGTH)
  .refine((text) => text.trim() !== '', 'A question answer must not be blank.');
