/*
 * Renders the form within a ChatsProvider and submits it twice, once with a refused send and once
 * with an admitted one. What was typed has to survive the refusal, and the sent note may appear
 * only after the admission.
 */
import { expect, test } from 'vitest';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import type { InlineBlock } from '../../../../main/contracts/chat/inline-ui.ts';
import { after, click, control, showPage, type, value } from '../../../testing/page.tsx';
import { ChatsProvider, useChats } from '../state/context.tsx';
import { CHAT, prompt, refuse, TestRuntime } from '../testing/runtime.ts';
import { InlineForm } from './form.tsx';

/**
 * There is no `submit` text here, so the button falls back to the translated 'inline.send', the
 * 'Send' that the test clicks.
 */
const BLOCK = {
  type: 'form',
  title: 'Delivery',
  fields: [{ type: 'text', label: 'Street' }],
} as unknown as Extract<InlineBlock, { type: 'form' }>;
const MODEL = { id: prompt('').selectedModelId, label: 'Sol', roles: [] };

function Form({ session }: { readonly session: HarnessSession }) {
  // Only a chat that the page knows takes messages.
  useChats().directory.put(session);
  return <InlineForm block={BLOCK} session={session} partId="part" id="form" />;
}

test('an answer counts as sent only once the agent has it', async () => {
  const runtime = new TestRuntime();
  await showPage(
    <ChatsProvider>
      <Form session={CHAT} />
    </ChatsProvider>,
    { 'chat.catalog': () => value({ models: [MODEL], skills: [], defaultModelId: MODEL.id }) },
    runtime.desktop,
  );
  await type('Street', 'Mill Lane 4');
  runtime.answers['messages.send'] = () => refuse('model-not-ready');
  await click('Send');
  await after(() => undefined);
  expect(document.body.textContent).not.toContain('Sent');
  expect(control<HTMLInputElement>('Street').value).toBe('Mill Lane 4');

  runtime.answers['messages.send'] = (request) => runtime.admit(request);
  await click('Send');
  await expect.poll(() => document.body.textContent).toContain('Sent');
  // The refused attempt leaves no trace in `sends`. The admitted text has the form's title on its
  // first line and then the label and value of the field.
  expect(runtime.sends.map(({ text }) => text)).toEqual(['Delivery\nStreet: Mill Lane 4']);
});
