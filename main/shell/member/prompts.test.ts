/*
 * Exercises the two kinds of prompts through their public calls: ask, look at the snapshot,
 * respond. The ids come from the snapshot, since an answer counts only with the id of the prompt
 * being shown. The promise returned by `ask` settles later, when the prompt is answered or its
 * signal aborts.
 */
import { expect, test, vi } from 'vitest';
import { ConnectorAuthenticationPrompts } from './connector-prompts.ts';
import { LocalConnectorCredentialPrompts } from './credential-prompts.ts';

test('connectors ask one after the other, and an answer counts for the shown prompt only', async () => {
  const prompts = new ConnectorAuthenticationPrompts();
  const revisions: number[] = [];
  prompts.subscribe(({ revision }) => revisions.push(revision));
  const round = new AbortController();
  // The default signal belongs to a controller that nobody keeps, so such a prompt is never
  // withdrawn.
  const ask = (name: string, signal = new AbortController().signal) =>
    prompts.ask({ name, waiting: false, retry: false, signal });
  const first = ask('Files');
  const second = ask('Mail', round.signal);
  expect(prompts.snapshot()).toMatchObject({ prompt: { name: 'Files', faviconUrl: null } });
  const shown = prompts.snapshot().prompt?.id ?? '';
  // An unknown id is ignored and leaves the revision alone.
  prompts.respond({ id: 'another', choice: 'cancel' });
  prompts.respond({ id: shown, choice: 'authenticate' });
  expect(await first).toBe('authenticate');
  expect(prompts.snapshot().prompt?.name).toBe('Mail');
  round.abort();
  await expect(second).rejects.toThrow('Connector authentication cancelled.');
  expect(prompts.snapshot().prompt).toBeNull();
  // Two questions, one answer and one withdrawal make four changes.
  expect(revisions).toEqual([1, 2, 3, 4]);
  // An already aborted signal rejects with its own reason before anything is queued, not with the
  // cancellation error above.
  await expect(ask('Late', round.signal)).rejects.toBe(round.signal.reason);
});

test('a credential prompt stays until a fitting credential is saved, and saves once', async () => {
  const prompts = new LocalConnectorCredentialPrompts();
  const save = vi.fn().mockRejectedValueOnce(new Error('the disk is full')).mockResolvedValue(undefined);
  const { signal } = new AbortController();
  const saved = prompts.ask({ name: 'Ledger', kind: 'basic', reason: 'missing', signal, save });
  const id = prompts.snapshot().prompt?.id ?? '';
  const answer = { id, choice: 'save', username: 'ann', password: 'x:y' } as const;
  // In basic authentication the first colon ends the username, so a username cannot contain one
  // while the password `x:y` may.
  await expect(prompts.respond({ ...answer, username: 'a:b' })).rejects.toThrow(
    'Invalid local connector credential',
  );
  // A token does not fit a prompt of kind `basic`.
  await expect(prompts.respond({ id, choice: 'save', token: 't' })).rejects.toThrow('Invalid');
  await expect(prompts.respond(answer)).rejects.toThrow('the disk is full');
  expect(prompts.snapshot().prompt?.id).toBe(id);
  await Promise.all([prompts.respond(answer), prompts.respond(answer)]);
  expect(await saved).toBe(true);
  // One call failed on the full disk and one succeeded; the double answer added no third.
  expect(save).toHaveBeenCalledTimes(2);
  expect(save).toHaveBeenLastCalledWith({ kind: 'basic', username: 'ann', password: 'x:y' });
});

test('a refused shared login is told by name', () => {
  const prompts = new LocalConnectorCredentialPrompts();
  // A blank name gives no notice and no new revision.
  prompts.notifySharedLoginRejected({ name: '  ' });
  expect(prompts.snapshot()).toEqual({ revision: 0, prompt: null, notice: null });
  prompts.notifySharedLoginRejected({ name: ` ${'x'.repeat(600)}` });
  expect(prompts.snapshot().notice?.name).toHaveLength(500);
});
