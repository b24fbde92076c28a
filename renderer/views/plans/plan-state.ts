import type { Plan } from './plan-view.ts';

/** Where a plan stands, and the one step that moves it on or stops it. */
export const NEXT_STEPS = {
  notOffered: null,
  unsupported: null,
  missing: 'download',
  paused: 'download',
  downloading: 'cancel-download',
  installing: 'cancel-download',
  signedOut: 'sign-in',
  signingIn: 'cancel-sign-in',
  signedIn: 'sign-out',
} as const;

export type PlanState = keyof typeof NEXT_STEPS;

export function planState({ permitted, tool, auth }: Plan): PlanState {
  // What runs can always be stopped, also when the organization has just withdrawn the plan.
  if (tool.state === 'downloading') return 'downloading';
  if (tool.state === 'verifying' || tool.state === 'installing') return 'installing';
  if (auth.state === 'signing-in') return 'signingIn';
  if (!permitted) return 'notOffered';
  if (tool.state === 'unsupported' || tool.state === 'paused') return tool.state;
  if (tool.state !== 'ready') return 'missing';
  return auth.state === 'signed-in' ? 'signedIn' : 'signedOut';
}

export function planFailure({ permitted, tool, auth }: Plan) {
  if (!permitted) return null;
  if (tool.state === 'error')
    return tool.failure === 'none' || tool.failure === 'unsupported' ? 'download' : tool.failure;
  if (tool.state !== 'ready' || auth.state !== 'error') return null;
  const { failure } = auth;
  return failure === 'none' || failure === 'tool-missing' || failure === 'no-account' ? 'failed' : failure;
}
