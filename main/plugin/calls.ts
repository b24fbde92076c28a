/** The steps around a tool call that a script's calls take as well. */
export { observeToolApproval } from './bridge/approvals.ts';
export { addTrustedArguments } from './bridge/product-calls.ts';
