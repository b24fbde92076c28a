import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { ErrorCode, McpError } from '@modelcontextprotocol/sdk/types.js';
import { messageOf } from '../contracts/values/errors.ts';

const MAY_HAVE_RUN =
  'It is not certain whether it took effect. Read the current state before you repeat the call.';

/** What an agent is told of a failed tool call. Unless the server itself has turned it down, the tool may have run. */
export function mcpCallFailure(error: unknown): unknown {
  return isAnswered(error) ? error : new Error(`${messageOf(error)}\n${MAY_HAVE_RUN}`, { cause: error });
}

function isAnswered(error: unknown): boolean {
  if (error instanceof McpError)
    return ![ErrorCode.RequestTimeout, ErrorCode.ConnectionClosed].includes(error.code);
  return (
    error instanceof StreamableHTTPError && error.code !== undefined && error.code >= 400 && error.code < 500
  );
}
