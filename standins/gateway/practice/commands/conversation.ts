/*
 * Turns a typed question or plan into a single tool call, with sample content where the member
 * left something out.
 */
import type { PracticeCommand } from '../command.ts';

/**
 * Blank entries are dropped, so `Tea, , Coffee` gives two items.
 */
const items = (list: string) => list.split(/\s*,\s*/).filter(Boolean);

export const CONVERSATION_COMMANDS: readonly PracticeCommand[] = [
  {
    usage: 'ask me QUESTION? ONE, OTHER',
    pattern: /^ask me\b\s*([^?]*\??)\s*(.*)$/is,
    // `ask me Which one? Tea, Coffee` splits after the question mark into the question and two
    // options.
    calls([question, choices]) {
      const options = items(choices || 'Yes, No').map((label) => ({ label, description: '' }));
      return [
        {
          tool: 'question',
          input: { questions: [{ header: 'Your choice', question: question || 'Shall I go on?', options }] },
        },
      ];
    },
  },
  {
    usage: 'plan STEP, STEP, STEP',
    pattern: /^plan\b:?\s*(.*)$/is,
    calls([steps]) {
      // Only the first step starts as in progress.
      const todos = items(steps || 'Look around, Do the work, Report').map((content, index) => ({
        content,
        status: index === 0 ? 'in_progress' : 'pending',
        priority: 'medium',
      }));
      return [{ tool: 'todowrite', input: { todos } }];
    },
  },
];
