import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import path from 'node:path';
import process from 'node:process';
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { testFolder } from '../main/support/testing/folder.ts';
import { expectAccessible } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';
import { Keyboard } from './testing/keyboard.ts';
import { attackCollection, ownAttacks, WATCH_MAIL } from './testing/mail-attacks.ts';
import { hostPictures } from './testing/picture-host.ts';

// Mail and calendar from the keyboard to the provider and back. Mara has an account at both providers.

const MARA = 'mara@northfold.example';
const JONAS = 'jonas@northfold.example';
const GATEWAY = '/functions/v1/mcp-gateway/*';
/** Outlook's search looks at subjects only, and says so. */
const SEARCH = /^Search (?:mail|subjects)$/;
const POLL = { timeout: 20_000 };

let mara: Desktop;
let keys: Keyboard;
let pictureRequests: Awaited<ReturnType<typeof hostPictures>>;
/** Where the file manager notes what it was asked to show. */
let revealed: string;

/**
 * Connects at the cloud, past the sign-in in the browser. The window does not take part in this,
 * so whoever calls it has to refresh the window afterwards.
 */
const connect = (connector: string) =>
  mara.control.change({
    change: 'connect_connector',
    organizationId: mara.backend.members[0]!.organizationId,
    email: MARA,
    connector,
  });
const shows = (text: string | RegExp) => mara.page.find('StaticText', text);
const count = async (role: string, name: string | RegExp) => (await mara.page.findAll(role, name)).length;
/**
 * Something that was never shown passes as well, so this says most where the element was seen
 * before.
 */
const isGone = (role: string, name: string | RegExp) => expect.poll(() => count(role, name), POLL).toBe(0);
/**
 * When the focused element disappears, the browser puts the focus on the body, and someone at the
 * keyboard has lost their place.
 */
const hasFocus = () => mara.page.evaluate('document.activeElement !== document.body');
/** The browser's own error page names the host, since none of them exists. */
const outsideHost = () => mara.outsidePage.evaluate('document.title');
/**
 * Calls that use no tool are dropped here, so the result holds just what was sent to the tool of
 * this name, in the order of the calls.
 */
const toolInputs = async (name: string) =>
  (await mara.control.calls()).flatMap(({ tool }) => (tool?.name === name ? [tool.input] : []));

/** Opens the conversation by walking down the list. */
async function open(subject: string): Promise<void> {
  // The subject is used as a pattern here and as plain text in the walk below, so it should hold
  // no characters that mean something in a pattern.
  const { page } = mara;
  await page.find('option', new RegExp(subject));
  // Gives false as long as no row has the focus, and the text of the row as soon as one has.
  const focused = () =>
    page.evaluate("document.activeElement.role === 'option' && document.activeElement.innerText");
  // Starting at the search box makes the way the same wherever the focus was before. From there
  // Tab leads to the list, and Home to its first row.
  await keys.tabTo('searchbox', SEARCH);
  while ((await focused()) === false) await page.press('Tab');
  await page.press('Home');
  // The limit of 60 steps ends the walk when the subject is not in the list, and the missing
  // heading then makes the test fail instead of leaving it in an endless loop.
  for (let rows = 0; rows < 60 && !String(await focused()).includes(subject); rows += 1)
    await page.press('ArrowDown');
  await page.find('heading', new RegExp(subject));
}

async function write(to: string, subject: string, text: string): Promise<void> {
  // Leaves the editor open, since the callers go on in different ways: they correct the address,
  // add a file or save a draft.
  await keys.use('New email');
  await keys.fill('To', to);
  await keys.fill('Subject', subject);
  await keys.fill('Email text', text);
}

beforeAll(async () => {
  mara = await Desktop.create();
  // This host gets a server that notes each request. The other hosts in the mails do not exist, so
  // their pictures cannot load.
  pictureRequests = await hostPictures(mara, 'sierraverde.example');
  const tools = path.join(mara.dataFolder, 'tools');
  revealed = path.join(tools, 'revealed');
  mkdirSync(tools);
  // Stands in for the command by which the app asks the file manager to show a file. It opens
  // nothing and adds its arguments to a file that the test can read.
  writeFileSync(path.join(tools, 'dbus-send'), `#!/bin/sh\necho "$@" >> "${revealed}"\n`, { mode: 0o755 });
  // The folder comes first in the path, so this command is found before the system's own. It has
  // to be set before the start, because a running process does not see later changes.
  mara.settings['PATH'] = tools + path.delimiter + process.env['PATH'];
  await mara.startAs('mara');
  keys = new Keyboard(mara.page);
});
// Closes what a failed test may have left open and ends its faults. Mail survives this: "Spoons"
// and "Blank sender" are used again by later tests.
afterEach(async () => {
  await mara.page.press('Escape');
  await mara.control.reset();
});
afterAll(() => mara.dispose());

test('without a mailbox, the page leads to the connectors and follows the sign-in', async () => {
  await keys.use('Email');
  await mara.page.find('heading', 'Connect a mailbox');
  await expectAccessible(mara.page);
  await keys.use('Open connectors');
  await mara.page.click('button', 'Connect: Gmail');
  await mara.outsidePage.click('button', 'Allow');
  await mara.page.find('button', 'Disconnect: Gmail');
  await mara.page.press('Escape');
  // Nothing is pressed after the dialog closes, so the mail page must notice the new connection by
  // itself.
  await mara.page.find('option', /Ship delayed/);
});

// The constant assertion keeps each provider as an exact value instead of any string, so the types
// of the helpers can tell the providers apart. Mail and calendar go by different names for the
// same account.
describe.each([
  { provider: 'gmail', calendar: 'google', name: 'Gmail', connectors: ['google-gmail', 'google-calendar'] },
  {
    provider: 'outlook',
    calendar: 'microsoft',
    name: 'Outlook',
    connectors: ['outlook-mail', 'outlook-calendar'],
  },
] as const)('$name', ({ provider, calendar, name, connectors }) => {
  const isGmail = provider === 'gmail';
  const sendTool = isGmail ? 'gmail_send_email' : 'outlook_mail_send_mail';
  // Looks into the mailbox of any address at the provider, so that tests can see what a recipient
  // got and not merely what the page claims.
  const messages = async (address: string, subject: string) =>
    (await mara.control.mailbox(provider, address)).filter((message) => message.subject.includes(subject));
  const own = async (subject: string) => (await messages(MARA, subject))[0];
  const event = async (title: string) =>
    (await mara.control.calendar(calendar, MARA)).find((each) => each.title === title);

  beforeAll(async () => {
    const { page } = mara;
    await page.click('button', /^Mara Lindqvist/);
    await page.click('menuitem', 'Settings');
    await page.click('tab', 'Connectors');
    // Gmail runs first and finds nothing to remove. For Outlook both Google connectors go, one
    // after the other, so that whatever is shown later comes from Outlook alone.
    for (const left of isGmail ? [] : ['Gmail', 'Google Calendar']) {
      await page.click('button', `Disconnect: ${left}`);
      await page.click('button', 'Disconnect');
      await page.find('button', `Connect: ${left}`);
    }
    await page.click('button', 'Close');
    for (const connector of connectors) await connect(connector);
    await page.click('button', /^Mara Lindqvist/);
    // The connectors were added at the cloud, and the window learns of them by this refresh.
    await page.click('menuitem', /^Refresh/);
  });

  test('Home shows the meetings of the day', async () => {
    await keys.use('Home');
    await shows('Huila lot tasting');
  });

  test('reads, filters and searches; a malformed mail hides no other', async () => {
    const { page } = mara;
    // Note 20 is clicked in the offline test because no test opens it before, so its text cannot
    // have been kept.
    const notes = Array.from({ length: 55 }, (_, index) => ({
      subject: `Delivery note ${index}`,
      text: 'Attached.',
    }));
    // The first half of a conversation. The next test adds a second mail to the same thread and
    // then moves both together.
    const old = [{ subject: 'Spoons', text: 'How many?', thread: 'spoons' }, ...notes];
    await keys.use('Email');
    await open('Photos of the new cups');
    // The mail stands in a shadow root, which a search from the document does not enter. A picture
    // that has not loaded has a natural width of 0, so 240 means that this one is shown without
    // being asked for.
    const width = "document.querySelector('[data-mail-body]')?.shadowRoot.querySelector('img').naturalWidth";
    await expect.poll(() => page.evaluate(width), POLL).toBe(240);

    await open('Huila lot');
    await page.find('button', /^You Hello Lucía/);
    await expectAccessible(mara.page);
    // The mail is open and its pictures are still held back, so the sender's host must not have
    // heard of it yet.
    expect(pictureRequests).toEqual([]);
    await keys.use('Show them');
    await expect.poll(() => page.evaluate(width), POLL).toBe(1);
    // Exactly one request, with neither cookie nor referer, gives one undefined. The splice also
    // empties the list, so the check above that nothing was requested holds again in the Outlook
    // run.
    expect(pictureRequests.splice(0).map(({ cookie, referer }) => cookie ?? referer)).toEqual([undefined]);
    await keys.use(/^Certificates.pdf/);
    await keys.use('Show in folder');
    const saved = path.join(mara.homeFolder, 'Downloads', 'Certificates.pdf');
    expect(readFileSync(saved, 'utf8')).toContain('Certificate of origin');
    await expect
      .poll(() => existsSync(revealed) && readFileSync(revealed, 'utf8'), POLL)
      .toContain(`file://${saved}`);
    // Both files would let the Outlook run pass on what the Gmail run left there.
    for (const file of [saved, revealed]) rmSync(file);
    expect(await hasFocus()).toBe(true);

    await open('Your seat');
    await keys.use('Show them');
    await shows('Some pictures could not be loaded.');
    await page.click('link', 'see the programme');
    await expect.poll(outsideHost, POLL).toBe('roasters-guild.example');

    // The arrow leads from All round to the last filter, With files, and further down the opposite
    // arrow leads from there back to All.
    await keys.turn('All', 'ArrowLeft');
    await isGone('option', /Ship delayed/);
    await page.find('option', /Lease, clause 7/);
    await keys.turn('With files', 'ArrowRight');
    await keys.fill(SEARCH, 'delayed', 'searchbox');
    await isGone('option', /Lease, clause 7/);
    await page.find('option', /Ship delayed/);

    // A null character in the subject and a sender whose name is a blank. The mail is then opened
    // as "Blank sender", so the character has to appear as a space.
    await mara.control.mailbox(provider, MARA, [
      ...old,
      { subject: 'Blank\u0000sender', from: { name: ' ', address: 'x@odd.example' } },
    ]);
    await keys.fill(SEARCH, '', 'searchbox');
    await keys.use('Check for mail');
    await open('Blank sender');
    // The oldest mail must still be reachable below the malformed one, which would fail if that
    // one had stopped the list from loading.
    await page.press('End');
    await page.find('option', /Ship delayed/);
  });

  test('files conversations', async () => {
    // The copy is still fresh, so only the page's return fetches this mail.
    await keys.use('Home');
    await mara.control.mailbox(provider, MARA, [{ subject: 'Spoons', text: 'Two dozen.', thread: 'spoons' }]);
    await keys.use('Email');
    await open('Spoons');
    if (isGmail) {
      await keys.use('Mark as unread');
      await mara.page.find('button', 'Mark as read');
      await keys.use('Add a star');
      await mara.page.find('button', 'Remove the star');
      expect(await own('Spoons')).toMatchObject({ unread: true, starred: true });
    }
    await keys.choose('Labels', 'New label');
    await keys.fill('Name', 'Tools');
    await mara.page.press('Enter');
    await shows('Tools');
    await keys.use('Move to Trash');
    await isGone('option', /Spoons/);
    // The row that had the focus is gone. The focus must pass to another row, so that the keyboard
    // can go on from there.
    await expect.poll(() => mara.page.evaluate('document.activeElement.role'), POLL).toBe('option');
    await keys.use(/^Trash/);
    await open('Spoons');
    await keys.choose('Move to', 'Inbox');
    // The conversation was the only one in the trash, so the empty notice shows that it has left.
    await shows('Nothing here');
    await keys.use(/^Inbox/);
    await open('Spoons');
    await keys.use('Move to Archive');
    if (isGmail) {
      // The offer passes after a few seconds.
      await mara.page.click('button', 'Undo');
      // Two mails make up the conversation, hence two entries: undoing must bring back both.
      const places = async () => (await messages(MARA, 'Spoons')).map((message) => message.places);
      await expect.poll(places, POLL).toEqual([['inbox'], ['inbox']]);
      await open('Spoons');
      await keys.use('Move to Archive');
    }
    await isGone('option', /Spoons/);
    // Gmail archives by taking a mail out of the inbox, which leaves it in no place, while Outlook
    // has a folder for it. The label must be on both mails either way.
    const archived = { places: isGmail ? [] : ['archive'], labels: ['Tools'] };
    expect(await messages(MARA, 'Spoons')).toMatchObject([archived, archived]);
  });

  test('writes with a file and a hidden copy, replies, and forwards', async () => {
    const { page } = mara;
    const file = path.join(testFolder(), 'order.csv');
    writeFileSync(file, 'Bags,40');
    await write('the roastery', `Order by ${name}`, 'Forty bags.');
    await page.press('Control+Enter');
    await shows('“the roastery” is not an email address.');
    // Tab takes the colleague whose name this begins.
    await keys.fill('To', 'jona');
    // The suggestion must be there before the next step leaves the field, or the bare letters
    // would stay as an address.
    await page.find('option', /jonas@/);
    await keys.use('Cc, Bcc');
    await keys.fill('Bcc', 'elif@northfold.example');
    await mara.chooseInDialog(file);
    await keys.use('Attach files');
    await page.find('button', 'Remove order.csv');
    await expectAccessible(mara.page);
    await keys.use('Send email');
    await isGone('dialog', 'New email');
    // What both recipients must see: the file with its 7 bytes, "Bags,40", and no word of the
    // hidden copy, not even in the mail of the one who got it that way.
    const arrived = {
      html: 'Forty bags.',
      to: [{ address: JONAS }],
      bcc: [],
      attachments: [{ name: 'order.csv', size: 7 }],
    };
    for (const address of [JONAS, 'elif@northfold.example'])
      expect(await messages(address, `Order by ${name}`)).toMatchObject([arrived]);

    // Narrows the list before the walk, since the 55 delivery notes would otherwise lie in the way
    // of its 60 steps.
    await keys.fill(SEARCH, 'Huila lot,', 'searchbox');
    await isGone('option', /Delivery note/);
    await open('Huila lot');
    await keys.use('Forward');
    await keys.fill('To', `${provider}@forward.example`);
    // Outlook's own forward takes them along by itself.
    if (isGmail) await page.find('button', 'Remove Certificates.pdf');
    await keys.use('Send email');
    await page.find('button', 'Reply');
    // The address differs by provider, so this is the mail of the present run. Both files must
    // arrive, whichever side attached them.
    expect((await messages(`${provider}@forward.example`, 'Huila'))[0]?.attachments).toHaveLength(2);

    await keys.use('Reply to all');
    await page.find('textbox', 'Email text');
    // Pressed before typing, so the whole sentence becomes bold and arrives inside a b element.
    await page.press('Control+b');
    await page.type(`We take it, says ${name}.`);
    await expectAccessible(mara.page);
    await keys.use('Send email');
    await page.find('button', 'Reply');
    expect((await messages('priya@northfold.example', 'Huila'))[0]?.html).toContain(
      `<b>We take it, says ${name}.</b>`,
    );
    await keys.fill(SEARCH, '', 'searchbox');
  });

  test('a draft and a scheduled mail can be taken up again; a lost answer keeps the text', async () => {
    const { page } = mara;
    const subject = `Later by ${name}`;
    await write(JONAS, subject, 'Not yet.');
    await keys.use('Save in Drafts');
    await isGone('dialog', 'New email');
    await keys.use(/^Drafts/);
    await open(subject);
    await keys.use('Continue writing');
    await expect.poll(() => page.evaluate('document.activeElement.ariaLabel'), POLL).toBe('Email text');
    await keys.use('Cc, Bcc');
    await keys.fill('Bcc', 'hidden@outside.example');
    await keys.use('Send later');
    await keys.use('Schedule');
    await isGone('dialog', 'New email');
    await isGone('option', new RegExp(subject));
    // Scheduling takes the draft away. Exactly one copy may exist, and it lies in the trash, so
    // the mail cannot be continued from two places.
    expect(await messages(MARA, subject)).toMatchObject([{ places: expect.arrayContaining(['trash']) }]);
    await keys.use(/^Scheduled/);
    await open(subject);
    await keys.use('Stop and edit');
    // Without a time the same editor sends at once, which the lost answer below needs.
    await keys.use('Remove the time');

    // The provider sends the mail, but the connection closes before its answer is back. The app
    // cannot tell whether it went out, so it must say so and keep the text.
    await mara.control.fail({ path: GATEWAY, tool: sendTool, action: { kind: 'close', when: 'after' } });
    await keys.use('Send email');
    await shows(/may have been sent/);
    await shows('Not yet.');
    // One mail has really gone out, and the address for the hidden copy has lasted through
    // scheduling and taking the mail up again.
    expect(await messages('hidden@outside.example', subject)).toHaveLength(1);
    await keys.use('Discard');
    await page.find('dialog', 'Discard this email?');
    await page.press('Tab');
    await page.press('Enter');
    await shows('Nothing here');
  });

  test('plans, changes, answers and deletes events; a malformed one hides no other', async () => {
    const { page } = mara;
    const [start, end] = [new Date().toISOString(), new Date(Date.now() + 60_000).toISOString()];
    // An event without an id, placed at the present minute so that it falls into the week that is
    // shown. The other events must still appear.
    await mara.control.calendar(calendar, MARA, [{ title: 'Broken', start, end, overrides: { id: null } }]);
    await keys.use('Calendar');
    await keys.use('Update the calendar');
    await keys.use(/^Café Lindholm lease/);
    await keys.use(isGmail ? 'Maybe' : 'Yes');
    const answer = async () =>
      (await event('Café Lindholm lease'))?.guests.find(({ address }) => address === MARA)?.response;
    await expect.poll(answer, POLL).toBe(isGmail ? 'tentative' : 'accepted');
    await expectAccessible(mara.page);
    await keys.use('Delete event');
    await keys.use('Cancel');
    // After Cancel the focus returns to the event from which the deletion began.
    await expect.poll(() => page.evaluate('document.activeElement.title'), POLL).toBe('Café Lindholm lease');
    await keys.use(isGmail ? 'Mara' : 'Calendar', 'checkbox');
    await isGone('button', /^Café Lindholm lease/);
    // The checkbox still has the focus, so a space switches the calendar on again.
    await page.press(' ');
    await page.find('button', /^Café Lindholm lease/);

    // Finds the nine o'clock cell in either way of writing the time. The \s also matches the
    // special spaces that some locales put before AM.
    await keys.tabTo('button', /, (?:9\sAM|09:00): /);
    // Ten steps of an hour from nine o'clock lead to 19, which is the hour checked in the saved
    // event.
    for (let hours = 0; hours < 10; hours += 1) await page.press('ArrowDown');
    await page.press('Enter');
    await keys.fill('Title', 'Late roast');
    await keys.fill('Guests', JONAS);
    await keys.fill('Description', 'Bring a spoon.');
    await keys.use('Add a video link', 'checkbox');
    await expectAccessible(mara.page);
    await keys.use('Save');
    await keys.use(/^Late roast/);
    await keys.use('Join');
    await expect.poll(outsideHost, POLL).toBe('meet.example');
    const created = await event('Late roast');
    expect(new Date(created?.start ?? 0).getHours()).toBe(19);
    expect(created).toMatchObject({ description: 'Bring a spoon.', guests: [{ address: JONAS }] });

    await keys.use('Edit event');
    await keys.fill('Title', 'Night roast');
    await page.press('Enter');
    await page.find('button', /^Night roast/);
    // Compares the whole event, so changing the title must not lose the guests, the description or
    // the link.
    expect(await event('Night roast')).toEqual({ ...created, title: 'Night roast' });
    // The update must name what was changed and leave out the description and the guest. The
    // lookahead at the start refuses either word anywhere in the inputs.
    expect(
      JSON.stringify(await toolInputs(`${isGmail ? 'google' : 'outlook'}_calendar_update_event`)),
    ).toMatch(/^(?!.*(?:spoon|jonas)).*Night roast/);

    // The stand-up appears more than five times only in the longer view, so the count shows that
    // the arrow has switched to the month.
    await keys.turn('Week', 'ArrowRight');
    await expect.poll(() => count('button', /^Stand-up/), POLL).toBeGreaterThan(5);
    await keys.fill('Search events', 'night', 'searchbox');
    await keys.use(/^Night roast/);
    await keys.use('Delete event');
    await keys.use('Delete');
    await shows('Nothing matches');
    expect(await event('Night roast')).toBeUndefined();
    await keys.fill('Search events', '', 'searchbox');
    await expectAccessible(mara.page);
    // Back to the week, because the Outlook run looks for its hour cells there.
    await keys.turn('Month', 'ArrowLeft');
  });

  test('offline, what was read stays, also after the page is loaded anew, and an answer keeps its place', async () => {
    const { page } = mara;
    await mara.loseNetwork();
    // Loading the page anew drops what it held in memory, so the event and the mail found
    // afterwards must come from what was kept on this computer.
    await new ChatScreen(page).reload();
    await keys.use('Calendar');
    await page.find('button', /^Café Lindholm lease/);
    await keys.use('Email');
    await open('Blank sender');
    await keys.use('Reply');
    await keys.fill('Email text', 'Who are you?');
    await keys.use('Send email');
    await shows(/^There was no connection/);
    // Moving to another conversation leaves the unsent answer behind. It has to be there again
    // when the first conversation is opened later.
    await page.click('option', /Delivery note 20/);
    await page.find('heading', 'This conversation could not be loaded');

    await mara.control.reset();
    await page.click('option', /Blank sender/);
    await shows('Who are you?');
    await keys.use('Send email');
    await expect
      .poll(async () => (await messages('x@odd.example', 'Blank')).length, POLL)
      .toBe(isGmail ? 1 : 2);
  });
});

/** Shows each as a message of its own, ten to a conversation, and returns all that went wrong. */
async function faultsOfShowing(name: string, bodies: readonly string[]): Promise<unknown[]> {
  const { page } = mara;
  // Bodies 0 to 9 share the first subject, 10 to 19 the second. The subject also serves as the
  // thread, so each ten form one conversation.
  const subjectOf = (index: number) => `${name} ${Math.floor(index / 10)}.`;
  await keys.use('Email');
  // The watch starts before the first mail is opened, so that nothing a mail does can go
  // unnoticed.
  await page.evaluate(WATCH_MAIL);
  const faults: unknown[] = [];
  for (let first = 0; first < bodies.length; first += 10) {
    const subject = subjectOf(first);
    const letters = bodies
      .slice(first, first + 10)
      .map((html) => ({ subject, thread: subject, html: `<p>Hello</p>${html}` }));
    await mara.control.mailbox('outlook', MARA, letters);
    await page.click('button', 'Check for mail');
    await page.click('option', new RegExp(subject));
    await page.find('heading', subject);
    // Unfolds every closed message and returns how many bodies are shown. Polling repeats the
    // clicks until all are open, also in a last group of fewer than ten, and only then are faults
    // asked for.
    const openAll = `document.querySelectorAll('article > [aria-expanded=false]').forEach((head) => head.click());
      document.querySelectorAll('[data-mail-body]').length`;
    await expect.poll(() => page.evaluate(openAll), POLL).toBe(letters.length);
    // The subject goes with each fault, so a failure tells which ten messages to look at.
    faults.push(...((await page.evaluate('mailFaults()')) as unknown[]).map((fault) => [subject, fault]));
  }
  return faults;
}

test('hostile mail runs nothing, loads nothing and covers nothing', async () => {
  let connections = 0;
  // Counts bare connections and closes them at once. An attempt to load something is noticed even
  // though no encrypted connection ever comes about.
  const spy = createServer((socket) => {
    connections += 1;
    socket.destroy();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void spy.close());
  // Port 0 lets the system pick a free one, and the number can be read only once the server
  // listens.
  await once(spy, 'listening');
  const attacks = ownAttacks(`https://127.0.0.1:${(spy.address() as AddressInfo).port}`);
  expect(await faultsOfShowing('Attack', attacks)).toEqual([]);
  await shows(' (127.0.0.1)');
  // Looked at last, when all messages have been open, so that a late request has had its chance to
  // arrive.
  expect(connections).toBe(0);
});

test.runIf(process.env.OSTREL_TRIALS === 'full')(
  'trial: no input of the attack collection runs, loads or covers anything',
  async () => {
    const inputs = attackCollection(testFolder());
    // A collection that was read only in part must not count as a passed trial.
    expect(inputs.length).toBeGreaterThanOrEqual(499);
    expect(await faultsOfShowing('Collection', inputs)).toEqual([]);
  },
  600_000,
);

test('an expired sign-in is named', async () => {
  await keys.use('Email');
  await mara.control.change({
    change: 'expire_connector_sign_in',
    organizationId: mara.backend.members[0]!.organizationId,
    email: MARA,
    connector: 'outlook-mail',
  });
  // The sign-in ends at the cloud without the window being told. The check for mail is what runs
  // into it, and the page must then name the connector.
  await keys.use('Check for mail');
  await mara.page.find('heading', 'Sign in to Outlook Mail again');
});
