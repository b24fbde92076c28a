/** MCP servers that the runtime connects itself. */
export { sdkNativeMcpConnector } from './mcp/client.ts';
export { NativeMcpRegistry } from './mcp/registry.ts';
