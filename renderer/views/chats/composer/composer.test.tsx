/*
 * Checks the message box where timing matters: messages entered before the models are known, and
 * the space after a chosen skill name. The box writes to the shared record for a new chat, and
 * EarlyMessages sits beside it in the same provider, so a message can wait there while the box is
 * gone. The tests hold back or swap the catalog's answer and count what reaches onSend.
 */
import { useRef, type ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { useRuntime } from '../../../data/context.tsx';
import { after, click, control, showPage, type, value } from '../../../testing/page.tsx';
import { ChatsProvider, useChats } from '../state/context.tsx';
import { prompt, TestRuntime } from '../testing/runtime.ts';
import { Composer } from './composer.tsx';
import { EarlyMessages } from './early-messages.tsx';

const MODEL = { id: prompt('').selectedModelId, label: 'Sol', roles: [] };
const EARLY = 'Sent as soon as Ostrel is ready';

/**
 * Uses the provider's record and not one of its own, so the draft outlives the box when a test
 * removes it.
 */
function Box({ onSend }: { readonly onSend: (text: string) => void }) {
  return (
    <Composer
      record={useChats().newChat.record}
      input={useRef(null)}
      placeholder=""
      autoFocus={false}
      failure={null}
      held={false}
      resolveWorkspace={async () => null}
      onSend={({ text }) => onSend(text)}
    />
  );
}

// The columns are the name, the texts typed after Enter, whether the box is removed while waiting,
// and the texts expected to go out. The last row ends with the same text as the first message, yet
// expects nothing: a change ends the waiting even if it is reversed.
test.each([
  ['goes out once, when they are known', [], false, ['Order the bags']],
  ['goes out while another page shows', [], true, ['Order the bags']],
  ['stays in the box when the member changes it', ['Order the blue bags'], true, []],
  ['is not sent by typing the same text again', ['', 'Order the bags'], false, []],
])('a message sent before the models are known %s', async (_case, changes, isAway, sent) => {
  // Stays open until the test resolves it, so that Enter falls in the time before the models are
  // known.
  const catalog = Promise.withResolvers<unknown>();
  const onSend = vi.fn();
  const withBox = (
    <ChatsProvider>
      <Box onSend={onSend} />
      <EarlyMessages />
    </ChatsProvider>
  );
  // Keeps the provider and EarlyMessages but drops the box, as when the member is on another page.
  const withoutBox = (
    <ChatsProvider>
      <EarlyMessages />
    </ChatsProvider>
  );
  const { show } = await showPage(
    withBox,
    { 'chat.catalog': () => catalog.promise },
    new TestRuntime().desktop,
  );
  await type('Message', 'Order the bags');
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  await after(() => control('Message').dispatchEvent(enter));
  expect(document.body.textContent).toContain(EARLY);
  for (const text of changes) await type('Message', text);
  // The box has to go before the catalog answers; otherwise the box could still send the message
  // itself.
  if (isAway) await show(withoutBox);
  await after(() => catalog.resolve(value({ models: [MODEL], skills: [], defaultModelId: MODEL.id })));
  // An empty step gives the work that follows the answer time to finish before the calls are
  // counted.
  await after(() => undefined);
  expect(onSend).toHaveBeenCalledTimes(sent.length);
  // Bringing the box back and removing it must not send the message a second time; the comparison
  // after it covers the whole sequence.
  await show(withBox);
  await show(withoutBox);
  await show(withBox);
  expect(onSend.mock.calls).toEqual(sent.map((text) => [text]));
  expect(document.body.textContent).not.toContain(EARLY);
  // onSend is only a spy here, and the text is expected to stay in the box even in the rows that
  // sent it.
  expect(control<HTMLTextAreaElement>('Message').value).toBe(changes.at(-1) ?? 'Order the bags');
});

test('a message that found no model does not go out by itself once there is one', async () => {
  const none = Promise.withResolvers<unknown>();
  let catalog = none.promise;
  const onSend = vi.fn();
  const Reload = () => {
    const { readings } = useRuntime();
    return <button onClick={() => void readings.reloadAll('chat.catalog')}>Reload</button>;
  };
  const pageWith = (box: ReactNode) => (
    <ChatsProvider>
      {box}
      <EarlyMessages />
      <Reload />
    </ChatsProvider>
  );
  // The function reads the variable at each request, so the first reading waits for the empty
  // catalog and the one after "Reload" gets the model.
  const answers = { 'chat.catalog': () => catalog };
  const { show } = await showPage(pageWith(<Box onSend={onSend} />), answers, new TestRuntime().desktop);
  await type('Message', 'Order the bags');
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  await after(() => control('Message').dispatchEvent(enter));
  // From here on only EarlyMessages is left to handle the waiting message.
  await show(pageWith(null));
  await after(() => none.resolve(value({ models: [], skills: [] })));
  // Swapped only after the empty answer has arrived: the message has then met a catalog without
  // models, and a later model must not revive it.
  catalog = Promise.resolve(value({ models: [MODEL], skills: [] }));
  await click('Reload');
  await after(() => undefined);
  expect(onSend).not.toHaveBeenCalled();
});

test('a space typed after a chosen name is the one that the name has brought', async () => {
  const skill = { libraryBranchId: prompt('').selectedModelId, revision: 1, contentHash: 'a'.repeat(64) };
  const skills = [{ ...skill, label: 'Offers' }];
  await showPage(
    <ChatsProvider>
      <Box onSend={() => undefined} />
    </ChatsProvider>,
    { 'chat.catalog': () => value({ models: [MODEL], skills, defaultModelId: MODEL.id }) },
    new TestRuntime().desktop,
  );
  const box = control<HTMLTextAreaElement>('Message');
  // A dispatched key event does not insert text by itself. Whether the box prevented the default
  // tells whether a browser would have typed the character.
  const isTyped = async (key: string) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
    await after(() => box.dispatchEvent(event));
    return !event.defaultPrevented;
  };
  await type('Message', 'Use /off');
  // With the suggestion open, Enter takes the name and adds a space.
  await isTyped('Enter');
  expect(box.value).toBe('Use /offers ');
  // The first space is swallowed because the chosen name already brought one; the second is an
  // ordinary space and goes through.
  expect([await isTyped(' '), await isTyped(' ')]).toEqual([false, true]);
});
