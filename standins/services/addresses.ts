/** A runtime in development resolves these names to a private address and connects to the stand-ins' port. */
export const SERVICE_ADDRESSES = {
  odata2: 'http://sales.ostrel.test/v2',
  odata4: 'http://sales.ostrel.test/v4',
  mcp: 'http://warehouse.ostrel.test/mcp',
  legacyMcp: 'http://warehouse.ostrel.test/sse',
};
