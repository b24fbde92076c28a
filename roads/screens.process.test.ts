/*
 * Walks through the screens of one signed-in window and asks of each whether it can be named, read
 * and reached. The questions are functions put into the page once, after signing in, and faults()
 * calls them in turn for the current screen. The order of the tests matters: the first two need a
 * page whose idle work is still held back, the language chosen later stays for the tests after it,
 * and the last one restarts the window. Tests that narrow the window widen it again, and those
 * that open something close it, as the next begins on the same page.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { THEMES } from '../main/contracts/product-api/settings/device-settings.ts';
import { OUTPUT } from '../tooling/build.ts';
import { loadAxe } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// Every screen in every palette, wide and narrow: everything has a name, can be read and fits.

/** Besides the one that the window begins with. */
const PALETTES = THEMES.filter((theme) => theme !== 'system' && theme !== 'ostrel');
const PICKUP = /^Needs someone Choose the pickup day/;

/**
 * A pair that can be spread straight into a click or a search of the page.
 */
type Click = readonly [role: string, name: string | RegExp];
const button = (name: string | RegExp): Click => ['button', name];
const item = (name: string | RegExp): Click => ['menuitem', name];
const MEMBER = button(/^Mara Lindqvist/);

/** What lies over a view or beside it, and the way there. */
const LAYERS: readonly (readonly [screen: string, view: string, way: readonly Click[]])[] = [
  ['the menu of the member', 'Home', [MEMBER]],
  ['the settings', 'Home', [MEMBER, item('Settings')]],
  ['the settings of chats', 'Home', [MEMBER, item('Settings'), ['tab', 'Chats']]],
  ['the models', 'Home', [MEMBER, item('Settings'), ['tab', 'Models']]],
  ['the plans', 'Home', [MEMBER, item('Settings'), ['tab', 'AI plans']]],
  ['the speech model', 'Home', [MEMBER, item('Settings'), ['tab', 'Speech']]],
  ['the connectors', 'Home', [MEMBER, item('Settings'), ['tab', 'Connectors']]],
  [
    'the tools of a connector',
    'Home',
    [MEMBER, item('Settings'), ['tab', 'Connectors'], button('Tools: Notes')],
  ],
  ['the permissions of agents', 'Home', [MEMBER, item('Settings'), ['tab', 'Permissions']]],
  ['the achievements', 'Home', [MEMBER, item('Achievements')]],
  ['what is new', 'Home', [MEMBER, item(/new/)]],
  ['the notifications', 'Home', [button('Notifications')]],
  ['a task', 'Tasks', [button(PICKUP)]],
  ['a new task', 'Tasks', [button('New task')]],
  ['the filter of tasks', 'Tasks', [button('Filter')]],
  ['a review', 'Pending', [button('Review')]],
  ['a stage of the map', 'Map', [button(/^Documents/)]],
  ['the workflows of the map', 'Map', [button('Choose workflows')]],
  ['an item of the board', 'Monitor', [button('Altura')]],
  ['the chat of an item', 'Monitor', [button('Altura'), button('Chat about it'), button(/^Refer to/)]],
  ['a new item', 'Monitor', [button('New supplier')]],
  ['the people of the board', 'Monitor', [button('People on this board')]],
  ['a workflow', 'Workflows', [button('Altura')]],
  ['the tasks of a workflow', 'Workflows', [button('Show the tasks')]],
  ['a new automation', 'Automations', [button('New automation')]],
  ['the review of an automation', 'Automations', [button(/^Look at it/)]],
  ['people to add', 'Collaborators', [button('Add people')]],
  ['the end of a project', 'Project settings', [button('Archive')]],
  ['a new project', 'Projects', [button('New project')]],
  ['a project', 'Projects', [button(/^Supplier onboarding Find/)]],
  ['a skill', 'Library', [['combobox', 'What to show'], ['option', 'Skills'], button(/^House style/)]],
  ['a task template', 'Task templates', [button(/^Answer a complaint/)]],
  ['a task of a template', 'Workflow templates', [button(/^Seasonal blend/), button(/^Choose the coffees/)]],
  ['a board template', 'Workflow templates', [button(/^Supplier onboarding Standard/)]],
  ['the projects to choose from', 'Home', [button('Supplier onboarding')]],
];

/** The page never finds the time to load a view before it is opened, until `releaseIdle`. */
const HOLD_IDLE = `
  const whenIdle = requestIdleCallback;
  const held = [];
  globalThis.requestIdleCallback = (task) => held.push(task);
  globalThis.releaseIdle = () => {
    globalThis.requestIdleCallback = whenIdle;
    for (const task of held) whenIdle(task);
  };
`;

let mara: Desktop;

beforeAll(async () => {
  mara = await Desktop.create();
  await mara.start();
  // Has to come after the start, since it lives in the loaded page, and before signing in, so that
  // the idle tasks asked for from then on are caught. They are kept in a list, and releaseIdle
  // passes them to the real function.
  await mara.page.evaluate(HOLD_IDLE);
  await mara.signInWithPassword('mara');
  await mara.chooseOrganization();
  await loadAxe(mara.page);
  // INSPECTION is declared further down. That works because the hook runs after the whole module
  // was evaluated. Its functions use axe when they are called, so axe is loaded first.
  await mara.page.evaluate(INSPECTION);
});
afterAll(() => mara.dispose());

/** Tells in the page what a member could not name, read or reach. */
const INSPECTION = `
  const still = new CSSStyleSheet();
  still.replaceSync('*, ::before, ::after { transition: none !important; animation: none !important; }');
  document.adoptedStyleSheets.push(still);
  const refused = [];
  const policy = new ReportingObserver((reports) => refused.push(...reports), { types: ['csp-violation'], buffered: true });
  policy.observe();

  const violations = async (place, options) =>
    (await axe.run(place, { ...options, resultTypes: ['violations'] })).violations.flatMap(({ id, nodes }) =>
      nodes.map(({ target, failureSummary }) => id + ' at ' + target + ': ' + failureSummary));

  globalThis.unusable = async () => [
    ...(await violations(document, {})),
    ...refused.splice(0).map(({ body }) => 'refused: ' + body.effectiveDirective),
  ];

  globalThis.unreadable = async (palette) => {
    const { dataset } = document.documentElement;
    const usual = dataset.theme;
    dataset.theme = palette;
    const front = [...document.querySelectorAll('main, [role=dialog], [role=menu]')].at(-1);
    const found = await violations(front, { runOnly: ['color-contrast'] });
    dataset.theme = usual;
    return found.map((fault) => palette + ': ' + fault);
  };

  /** Nothing has changed for a while. */
  globalThis.settled = () => new Promise((resolve) => {
    const done = () => {
      observer.disconnect();
      resolve();
    };
    let timer = setTimeout(done, 150);
    const observer = new MutationObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(done, 150);
    });
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  });

  // A drawing is larger than any window.
  const isDrawing = (element) => element.closest('[role=group]:has([data-node])') !== null;

  globalThis.sideways = () => [...document.querySelectorAll('body *')]
    .filter((element) => {
      const { width, right } = element.getBoundingClientRect();
      if (width === 0 || isDrawing(element)) return false;
      const scrolls = /auto|scroll/.test(getComputedStyle(element).overflowX);
      const isControl = element.matches('button, input, textarea');
      return (scrolls && element.scrollWidth > element.clientWidth + 1) || (isControl && right > innerWidth + 1);
    })
    .map(({ className, innerText }) => 'does not fit: ' + className + ' ' + innerText.slice(0, 80));
`;

/** What is wrong with the page as it stands. */
async function faults(): Promise<readonly string[]> {
  const { page } = mara;
  // Resolves when the page's content has not changed for 150 milliseconds; any change starts the
  // wait again. Without it a screen could be judged half drawn.
  await page.evaluate('settled()');
  const ask = async (question: string) => (await page.evaluate(question)) as readonly string[];
  // Looks over the whole document in the palette that is on, and adds what the content security
  // policy refused. Reading that list empties it, so a refusal is blamed on one screen and not on
  // those after it.
  const found = [...(await ask('unusable()'))];
  // Here only contrast is checked, and only in the frontmost view, dialog or menu. The palette is
  // set for the time of the check and put back afterwards.
  for (const palette of PALETTES) found.push(...(await ask(`unreadable('${palette}')`)));
  // Narrow for one question alone: does something scroll sideways by more than a pixel, or does a
  // control stick out to the right? Elements without width and the large drawings are left out.
  await page.setSize(680, 800);
  found.push(...(await ask('sideways()')));
  await page.setSize(1280, 800);
  return found;
}

test('the first screen needs little script', async () => {
  // The composer is the last to load.
  await mara.page.find('textbox', 'Message');
  // Lists the scripts loaded so far, so this test has to run before others open views and before
  // the idle tasks are released.
  const files = (await mara.page.evaluate(
    "performance.getEntriesByType('resource').map(({ name }) => new URL(name).pathname).filter((name) => name.endsWith('.js'))",
  )) as string[];
  // Most windows begin signed in.
  const needed = files.filter((file) => !file.includes('/sign-in-'));
  // Exactly one script may belong to signing in. If that file got another name, this fails instead
  // of quietly counting it.
  expect(needed).toHaveLength(files.length - 1);
  // The built file is compressed here, so the sum is the size of the gzipped scripts and not of
  // their source.
  const sizes = needed.map((file) => gzipSync(readFileSync(path.join(OUTPUT, 'renderer', file))).length);
  expect(sizes.reduce((sum, size) => sum + size, 0)).toBeLessThan(300_000);
});

test('a view that is still to be loaded shows its name at once', async () => {
  const open = `(async () => {
    [...document.querySelectorAll('nav li button')].find(({ innerText }) => innerText === 'Tasks').click();
    await null;
    return document.querySelector('main h1')?.innerText;
  })()`;
  // Between the click and the reading lies a single microtask, too short for a script to arrive.
  // The heading must therefore come from what is already there.
  expect(await mara.page.evaluate(open)).toBe('Tasks');
  // From here on views may be loaded ahead. Released any earlier, the view might have been ready
  // and the check above would show nothing.
  await mara.page.evaluate('releaseIdle()');
  await mara.page.find('button', 'New task');
});

test('every view of the navigation can be read and used', async () => {
  const { page } = mara;
  const views = (await page.evaluate(
    `[...document.querySelectorAll('nav li button')].map((entry) => entry.innerText.split('\\n')[0])`,
  )) as string[];
  // Guards the loop: with an empty list it would pass without having looked at anything.
  expect(views).toContain('Home');
  for (const view of views) {
    await page.click('button', new RegExp(`^${view}`));
    // Home greets the member, the other views carry their own name as heading.
    await page.find('heading', view === 'Home' ? /, Mara$/ : view);
    // A soft expectation notes the fault and goes on, so that one bad view does not hide the rest.
    expect.soft(await faults(), view).toEqual([]);
  }
});

test.each(LAYERS)('%s can be read and used', async (_screen, view, way) => {
  const { page } = mara;
  await page.click('button', new RegExp(`^${view}`));
  try {
    for (const [role, name] of way) await page.click(role, name);
    expect(await faults()).toEqual([]);
  } finally {
    // One Escape per click, even after a failure, so that the next case finds nothing open. The
    // tools of a connector take four clicks and so four Escapes.
    for (const _ of way) await page.press('Escape');
  }
});

test('a chat can be read and used, with all that an answer holds and all that it waits for', async () => {
  const { page, control } = mara;
  const chat = new ChatScreen(page);
  const check = async (screen: string) => expect.soft(await faults(), screen).toEqual([]);
  const todos = ['completed', 'in_progress'].map((status) => ({
    content: 'Compare',
    status,
    priority: 'low',
  }));
  const options = [{ label: 'Monday', description: 'Before noon' }];
  const text =
    '### Offers\n\n| Offer | Price |\n|-|-|\n| [Altura](https://altura.example) | `6.70` |\n\n> Late\n\n```\n40\n```';
  // The answers are used up in order, one per request to the model: a plan, a command that fails,
  // a text with a command that needs leave, a question, and a refusal with status 402.
  await control.answer(
    { steps: [{ reasoning: 'Hm.' }, { call: 'todowrite', input: { todos } }] },
    { steps: [{ call: 'bash', input: { command: 'ls nothing', description: 'Look' } }] },
    { steps: [text, { call: 'bash', input: { command: 'rm -rf old', description: 'Tidy up' } }] },
    {
      steps: [
        { call: 'question', input: { questions: [{ header: 'Day', question: 'Which day?', options }] } },
      ],
    },
    { refuse: { status: 402 } },
  );
  await chat.openNew();
  await chat.say('Compare the offers');
  // The run stands still at the third answer from here until the command is allowed, which gives
  // the time to open the parts above it.
  await page.find('button', 'Allow once');
  await page.click('button', 'Running a command Look failed');
  // Of the two steps in the plan one is completed and one in progress, hence 1 of 2.
  await page.click('button', /^1 of 2 done/);
  // Sent while the run still waits, so that the screen also holds a message that has to wait its
  // turn.
  await chat.say('And book one');
  await check('an approval');

  await page.click('button', /^Pending/);
  await page.find('button', /^Run this command/);
  await check('a chat in Pending');
  await page.click('button', /^Run this command/);
  await page.click('button', 'Allow once');
  await page.click('radio', /^Monday/);
  await check('a question');

  // Enter sends the chosen day. The request that follows is the one refused, which brings up the
  // button to try again.
  await page.press('Enter');
  await page.find('button', 'Try again');
  await page.click('textbox', 'Message');
  await page.type('@AGENTS');
  await page.find('option');
  await check('a failure, and the files to name');
  // Takes the file that the list offers and so closes the list before the menu is opened.
  await page.press('Enter');
  await page.click('button', 'More actions');
  await check('the menu of a chat');
  await page.press('Escape');
});

test('a narrow window shows the navigation over the view, and dialogs over both', async () => {
  const { page } = mara;
  await page.setSize(680, 800);
  await page.click('button', 'Open the navigation');
  await page.click(...MEMBER);
  await page.click('menuitem', 'Achievements');
  await page.find('dialog', 'Achievements');
  // Nothing may lie on it. A hit test would not tell: it passes over what the dialog has made inert.
  const isOnTop = `new Promise((resolve) =>
    new IntersectionObserver(([{ isVisible }], observer) => {
      observer.disconnect();
      resolve(isVisible);
    }, { trackVisibility: true, delay: 100 }).observe(document.querySelector('[role=dialog] h1')))`;
  // The observer reports an element as visible only if nothing covers it and no effect such as
  // transparency lies on it. A dialog still fading in fails this, hence the poll.
  await expect.poll(() => page.evaluate(isOnTop)).toBe(true);
  // In a narrow window the member's button shows only with the navigation open, so counting it
  // tells whether that layer is still there.
  const layers = async () => (await page.findAll('dialog')).length + (await page.findAll(...MEMBER)).length;
  // Every try presses Escape once and then counts, so the layers can close one by one.
  const isClosed = async () => (await page.press('Escape'), (await layers()) === 0);
  await expect.poll(isClosed).toBe(true);
  await page.setSize(1280, 800);
});

test.each(['Deutsch', 'Français'])(
  'in the longer words of %s a narrow window has room too',
  async (language) => {
    const { page } = mara;
    await page.click(...MEMBER);
    // Taken by its role alone, because its name depends on the language that the case before has
    // left.
    await page.click('menuitem');
    await page.click('tab', /^(Language|Sprache|Langue)$/);
    await page.click('combobox');
    await page.click('option', language);
    await page.press('Escape');
    await page.setSize(680, 800);
    // Counted and clicked by position, as the names of the views are now in another language.
    const views = (await page.evaluate("document.querySelectorAll('nav li').length")) as number;
    for (let view = 0; view < views; view += 1) {
      await page.evaluate(`document.querySelectorAll('nav li button')[${view}].click()`);
      await page.evaluate('settled()');
      expect.soft(await page.evaluate('sideways()'), `view ${view}`).toEqual([]);
      // Opens the first row if the view has one; otherwise the same view is simply measured again.
      await page.evaluate("document.querySelector('main [data-row]')?.click()");
      await page.evaluate('settled()');
      expect.soft(await page.evaluate('sideways()'), `the first thing of view ${view}`).toEqual([]);
    }
    await page.setSize(1280, 800);
  },
);

test('a time is typed as the chosen language writes it', async () => {
  const { page } = mara;
  await page.click('button', /^Automatisations/);
  await page.click('button', 'Nouvelle automatisation');
  // The names are French because the last case before chose that language and nothing set it back.
  await page.click('combobox', 'Heure');
  await page.press('Control+a');
  await page.type('4 pm');
  await page.press('Tab');
  const times = "[...document.querySelectorAll('input[role=combobox]')].map(({ value }) => value)";
  // What was typed in the English manner must be rewritten when Tab leaves the field: 4 pm becomes
  // 16:00.
  await expect.poll(() => page.evaluate(times)).toContain('16:00');
});

/** The window's own ground shows. */
const NONE = 'rgba(0, 0, 0, 0)';

test('a start in a dark palette draws nothing in another', async () => {
  const { page } = mara;
  // The test before has left a dialog.
  const isClosed = async () => (await page.press('Escape'), (await page.findAll('dialog')).length === 0);
  await expect.poll(isClosed).toBe(true);
  await page.click(...MEMBER);
  await page.click('menuitem');
  // The three names cover whichever language is on at this point.
  await page.click('radio', /^(Dunkel|Sombre|Dark)$/);
  await mara.quit();
  await mara.start();
  await page.find('navigation');
  // Once more, watched from its first frame on. Only what the window was opened with tells it of the palette.
  await page.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `
      sessionStorage.clear();
      globalThis.grounds = new Set();
      const look = () => {
        if (document.body) grounds.add(getComputedStyle(document.body).backgroundColor);
        requestAnimationFrame(look);
      };
      look();
    `,
  });
  // The timer lets this call return before the page goes away; a reload inside the call could cut
  // off its own answer.
  await page.evaluate('setTimeout(() => location.reload())');
  // Gives no list until the navigation is there, so the colours are judged after the window was
  // drawn and not at an early, empty moment.
  const grounds = "document.querySelector('nav') && [...(globalThis.grounds ?? [])]";
  const drawn = async () =>
    ((await page.evaluate(grounds)) as string[] | null)?.filter((one) => one !== NONE);
  // Colours are only ever added to the set, so a single frame in another palette leaves a second
  // entry and no later poll can pass.
  await expect.poll(drawn, { timeout: 60_000 }).toEqual(['rgb(15, 20, 23)']);
});
