/*
 * Drives a practice model through chat messages whose wording selects the tool it calls, and
 * checks the answers, the cards in the window and the rows in the backend. The tests share one
 * desktop and one chat screen and run in order: a later one writes to the chat that the first one
 * began. What the window shows is not taken as proof of what was stored, for which there is a
 * second client.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Desktop as BareDesktop } from '../standins/backend/testing/desktop.ts';
import { GATEWAY_MODELS } from '../standins/gateway/models.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// From a chat, the practice model reaches templates, other chats, the web, the advisor and the decider.

let desktop: Desktop;
let chat: ChatScreen;
/**
 * A second client of the same backend, signed in as the same member. It reads rows directly, past
 * the window.
 */
let backend: BareDesktop;
// The desktop comes first, since the chat screen needs its page and the second client its backend.
beforeAll(async () => {
  desktop = await Desktop.signedIn('tomas');
  chat = new ChatScreen(desktop.page);
  backend = await BareDesktop.signedIn(desktop.backend, 'tomas');
});
afterAll(() => desktop.dispose());

test('a template is made, edited, started and opened from its card', async () => {
  const { page } = desktop;
  await chat.openNew();
  expect(await chat.ask('create task template Descale: Use the blue powder')).toContain(
    'Task template created',
  );
  expect(await chat.ask('edit template Descale: blue -> green')).toContain('Task template changed');
  // Making the template and editing it once give revision 2, and the edit has replaced one word of
  // the instructions.
  expect(
    await backend.rows('task_templates', { select: 'instructions,revision', title: 'eq.Descale' }),
  ).toEqual([{ instructions: 'Use the green powder', revision: 2 }]);
  // The comma separates the tasks, so "Order it, Set it up" has to be counted as 2.
  expect(await chat.ask('create workflow template New grinder: Order it, Set it up')).toMatch(
    /Workflow template created · 2 tasks\s+Open\s+Done/,
  );
  // The words after the colon become the name of the started workflow, by which it is opened
  // below.
  expect(await chat.ask('start workflow New grinder: For the roastery')).toMatch(
    /For the roastery\s+Workflow started · Stage: Open/,
  );
  // Opens the template from its card. One of its tasks has to appear, which shows that it is the
  // right one.
  await page.click('button', 'New grinder');
  await page.find('StaticText', 'Set it up');
  await page.click('button', /^Chats/);
  // The run is private, while the navigation offers a shared project.
  await page.click('button', 'For the roastery');
  await page.find('button', 'On the board');
  await page.find('button', 'Private');
  await page.click('button', 'Back');
  await page.find('button', 'For the roastery');
  await page.click('button', /^Chats/);
});

test('wrong template arguments are answered with their path', async () => {
  // The priority 'soon' is the wrong value here, and its place in the input is what the answer has
  // to name.
  const input = { target: { kind: 'library' }, definition: { title: 'Dust', priority: 'soon' } };
  // Two scripted answers are lined up: the first makes the faulty call, the second replies once
  // the tool's result is back.
  await desktop.control.answer(
    { steps: [{ call: 'ostrel_templates_task_create', input }] },
    { steps: ['Oh.'] },
  );
  await chat.ask('Save one more.');
  // The path tells the model which argument to correct, so the test looks for it in the tool's
  // result and not in the chat.
  expect(await desktop.lastToolResult()).toContain('/definition/priority');
});

test('the web is searched, and the advisor and the decider are asked', async () => {
  // An advisor is another model than that of the chat, and members are offered one.
  const { organizationId } = desktop.backend.members[0]!;
  // All models of the gateway are granted, and the second serves for reasoning.
  const grants = { modelIds: GATEWAY_MODELS.map(({ id }) => id), reasoningModelId: GATEWAY_MODELS[1].id };
  await desktop.control.change({ change: 'publish_policy', organizationId, grants });
  // The chat is opened after the policy is published, so it starts with the new grants.
  await chat.openNew();
  expect(await chat.ask('search the web for green coffee humidity')).toContain(
    'in lined bags and off the floor',
  );
  await desktop.page.find('link', /Storing green coffee \(practice page\)/);
  expect(await chat.ask('ask the advisor Is one column enough?')).toContain(
    'Practice advice, not a real opinion.',
  );
  // The advisor has just been asked, so a second question at once is put off instead of answered.
  expect(await chat.ask('ask the advisor And two?')).toContain('again after 3 more messages');
  expect(await chat.ask('decide billing or support: the support line never answers')).toContain(
    'The decider chose “support”',
  );
  expect(await chat.ask('find people Elif')).toMatch(/Elif \w+/);
});

test('a message to another chat starts its agent, and says there where it came from', async () => {
  const { page } = desktop;
  // The other chat is addressed by a word of its title. It is the one in which the first test made
  // the Descale template.
  expect(await chat.ask('tell chat Descale: create a task to buy powder')).toContain(
    'Message delivered to the chat',
  );
  // The remaining checks take place in the receiving chat, where its own agent has created the
  // task.
  await page.click('button', /^Create task template Descale/);
  await page.find('article', 'From another chat');
  await page.find('button', 'Buy powder');
  // The message must not pass for something that the member wrote there, so it may not be among
  // the prompts.
  expect(await chat.prompts()).not.toContainEqual(expect.stringContaining('buy powder'));
});

test('an inline form is drawn, asks for what is required, and is answered beside the draft', async () => {
  const { page } = desktop;
  await chat.openNew();
  await chat.ask('show a form');
  // The draft is begun before the form is touched, so that sending the form could disturb it.
  await page.click('textbox', 'Message');
  await page.type('A draft');
  await page.click('checkbox', 'Urgent');
  await page.click('radio', 'Honey');
  // Unlike submit(), requestSubmit() runs the checks and the submit handler, just as a press of
  // the button would.
  await page.evaluate(`document.querySelector('article form').requestSubmit()`);
  await page.find('StaticText', 'Fill this in.');
  // No field is clicked before typing, so the failed attempt must have put the focus in the empty
  // one.
  await page.type('Sierra Verde');
  await page.press('Enter');
  await page.find('StaticText', 'I received your form:');
  // The answers go out as an ordinary message with one line for each field, and a ticked box reads
  // as Yes.
  expect((await chat.prompts()).at(-1)).toBe(
    'Sample order\nSupplier: Sierra Verde\nProcess: Honey\nUrgent: Yes',
  );
  // The form was sent as a message of its own, and the unsent text is still in place.
  expect(await chat.draft()).toBe('A draft');

  // After the reload the form has to be filled from what was stored, not from what the page
  // remembered.
  await chat.reload();
  await page.click('button', /^Chats/);
  await page.click('button', /^Show a form/);
  await page.find('StaticText', 'Sent as your message');
  // A ticked box or chosen option gives true, and other inputs give their value. The supplier's
  // field therefore yields its text, while inputs that are not ticked add values that the
  // comparison ignores.
  const entered = `[...document.querySelectorAll('article form input')].map((input) => input.checked || input.value)`;
  expect(await page.evaluate(entered)).toEqual(expect.arrayContaining(['Sierra Verde', true]));
});
