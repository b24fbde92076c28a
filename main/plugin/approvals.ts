// The approval protocol, for callers in the main process that judge tool calls as the plugin does.
export { observeToolApproval } from './bridge/approvals.ts';
