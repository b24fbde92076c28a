/*
 * Lets the model replace the to-do list that the chat keeps, and put questions to the user and
 * wait for the answers. Both tools parse their arguments against the schema that they announce,
 * pass them to the object they were built with, and return a short text next to the structured
 * data.
 */
import { z } from 'zod';
import { EngineQuestionSchema, EngineTodoSchema } from '../../main/contracts/engine/parts.ts';
import { tool } from '../../main/contracts/engine/tool.ts';
import type { Interactions } from '../permissions/interactions.ts';
import type { Chat } from '../sessions/chat.ts';

const TODO_ARGUMENTS = { todos: z.array(EngineTodoSchema).max(200).describe('The whole list, in order') };
const QUESTION_ARGUMENTS = { questions: z.array(EngineQuestionSchema).min(1).max(20) };

export function todoTool(chat: Chat) {
  return tool({
    description:
      'Keep the to-do list that the user sees, for work of three steps or more. Each call replaces the list. ' +
      'Have one item in progress at a time, and mark it completed as soon as it is.',
    args: TODO_ARGUMENTS,
    async execute(args) {
      const todos = TODO_ARGUMENTS.todos.parse(args.todos);
      chat.saveTodos(todos);
      // Completed items do not count: one pending, one in progress and three completed give 2.
      const open = todos.filter(({ status }) => status === 'pending' || status === 'in_progress').length;
      return {
        title: `${open} to do`,
        output: `The list is saved. Open items: ${open}.`,
        metadata: { todos },
      };
    },
  });
}

export function questionTool(interactions: Interactions) {
  return tool({
    description:
      'Ask the user to choose when you cannot go on without their decision, and wait for the answer. ' +
      'They can always type an answer of their own, so offer no "Other".',
    args: QUESTION_ARGUMENTS,
    async execute(args, context) {
      const questions = QUESTION_ARGUMENTS.questions.parse(args.questions);
      const answers = await interactions.askQuestions(context, questions);
      // Answers belong to questions by position. The choices 'A' and 'B' become "A, B"; `||`
      // rather than `??` also turns an empty list, which joins to an empty text, into "(no
      // answer)".
      const lines = questions.map(
        ({ question }, index) => `${question} ${answers[index]?.join(', ') || '(no answer)'}`,
      );
      return {
        title: 'Asked the user',
        output: `The user answered:\n${lines.join('\n')}`,
        metadata: { answers },
      };
    },
  });
}
