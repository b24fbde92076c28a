/*
 * Turns a DriveError from a tool's handler into an error result with its message, and lets other
 * errors through.
 */
import { errorResult, tool } from '../connector.ts';
import { DriveError } from './drives.ts';

/** A tool whose drive may refuse. */
export const driveTool: typeof tool = (definition, run) =>
  tool(definition, async (call, input) => {
    try {
      // Awaited here, because a rejected promise would otherwise get past the catch.
      return await run(call, input);
    } catch (error) {
      if (error instanceof DriveError) return errorResult(error.message);
      throw error;
    }
  });
