/*
 * Runs `ostrel-data` in the shell with the words typed after `data`, or with `status` when there
 * are none.
 */
import type { PracticeCommand } from '../command.ts';

export const DATA_COMMANDS: readonly PracticeCommand[] = [
  {
    usage: 'data grep TEXT (or: list, read URI, status)',
    pattern: /^data(?:\s+(.+))?$/is,
    calls: ([words]) => [
      {
        tool: 'bash',
        input: {
          command: `ostrel-data ${words || 'status'}`,
          description: "Look at the organization's data",
        },
      },
    ],
  },
];
