import { randomInt, randomUUID } from 'node:crypto';
import process from 'node:process';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { askInstance } from '../platform/host/local-socket.ts';
import type { QueuedAnswer } from '../standins/gateway/queued-answers.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// Turns of two model calls and a command, each hit by one fault somewhere between its send and its end.

const FULL = process.env['OSTREL_TRIALS'] === 'full';
const TURNS_PER_CHAT = 3;
const TURN_MS = 1200;
const PATIENCE = { timeout: 60_000, interval: 100 };
const ADVICE = /try again|ask your administrator|you can continue|resets on/i;

interface Fault {
  /** Changes what the model does with one of the turn's two calls. */
  readonly spoil?: (answer: QueuedAnswer) => QueuedAnswer;
  /** Its turn's command may be one that never ends by itself. */
  readonly endsProcesses?: boolean;
  readonly strike?: (member: Member) => Promise<unknown>;
  /** Once the member has read what happened. */
  readonly lift?: (member: Member) => Promise<unknown>;
}

/** Once, which a retry overcomes, or for good. */
const refused = (status: number) => () => ({
  refuse: { status, headers: { 'retry-after': '0' } },
  times: randomInt(2) === 0 ? 1 : 20,
});

const FAULTS = Object.entries<Fault>({
  'engine killed': { strike: (member) => member.killEngine() },
  'runtime killed': { strike: (member) => member.killAndStart(), endsProcesses: true },
  'event stream cut': {
    strike: ({ desktop }) => askInstance(desktop.dataFolder, { command: 'power', event: 'resume' }),
  },
  'model stream cut': {
    spoil: ({ steps = [] }) => ({ steps: [...steps.slice(0, randomInt(steps.length)), { cut: true }] }),
  },
  401: { spoil: refused(401) },
  'capability revoked': {
    strike: ({ desktop, ids }) => desktop.control.change({ change: 'revoke_capabilities', ...ids }),
  },
  429: { spoil: refused(429) },
  500: { spoil: refused(500) },
  'quota used up': { strike: (member) => member.allow('0'), lift: (member) => member.liftLimit() },
  'organization switched': { strike: (member) => member.visitOtherOrganization() },
});
const TURNS = 100;

class Member {
  readonly desktop: Desktop;
  readonly chat: ChatScreen;
  readonly ids: { readonly organizationId: string; readonly userId: string };
  #chatTitle = '';
  #database = '';

  constructor(desktop: Desktop) {
    const { organizationId, id: userId } = desktop.memberOf('mara');
    this.desktop = desktop;
    this.chat = new ChatScreen(desktop.page);
    this.ids = { organizationId, userId };
  }

  async foundOtherOrganization(): Promise<void> {
    const { page } = this.desktop;
    const harbor = { name: 'Harbor', websiteDomain: 'harbor.example', idempotencyKey: randomUUID() };
    await page.evaluate(`ostrelDesktop.product['auth.createOrganization'](${JSON.stringify(harbor)})`);
    await this.chat.reload();
    await page.click('button', 'Skip');
    await this.#switchTo('Northfold');
  }

  async beginChat(title: string): Promise<void> {
    const { page, control } = this.desktop;
    await control.answer({ for: 'title', steps: [title] }, { steps: ['Ready.'] });
    await this.chat.openNew();
    await this.chat.say('Hello');
    // An engine that has come back is replaced once more; meanwhile the member is told to try again shortly.
    await vi.waitFor(async () => {
      if ((await page.findAll('StaticText', /Try again shortly/)).length > 0) await page.press('Enter');
      expect(await page.findAll('button', new RegExp(`^${title}`))).toHaveLength(1);
    }, PATIENCE);
    expect(await this.chat.answer()).toContain('Ready.');
    this.#chatTitle = title;
    this.#database ||= (await this.desktop.engine()).environment['OPENCODE_DB'] ?? '';
  }

  /** A send can have the engine replaced; then the new one is hit, however far its start has come. */
  async killEngine(): Promise<void> {
    await vi.waitFor(async () => process.kill((await this.desktop.engine()).pid, 'SIGKILL'), PATIENCE);
  }

  async killAndStart(): Promise<void> {
    await this.desktop.kill();
    await vi.waitFor(async () => expect(await this.desktop.processes()).toEqual([]), PATIENCE);
    await this.desktop.start();
    await this.#openChat();
  }

  async visitOtherOrganization(): Promise<void> {
    await this.#switchTo('Harbor');
    await this.#switchTo('Northfold');
    await this.#openChat();
  }

  /** The engine comes back by itself once; after that the member is offered to start it. */
  async awaitEngine(): Promise<void> {
    const { page } = this.desktop;
    const probe = `ostrelDesktop.harness['capabilities.get']({ includeModelOptions: false })`;
    await vi.waitFor(async () => {
      if ((await page.findAll('button', 'Start them again')).length > 0)
        await page.click('button', 'Start them again');
      expect(await page.evaluate(probe)).toMatchObject({ ok: true });
    }, PATIENCE);
  }

  allow(allowanceUsd: string | null): Promise<void> {
    return this.desktop.control.change({ change: 'set_allowance', ...this.ids, allowanceUsd });
  }

  async liftLimit(): Promise<void> {
    const { page } = this.desktop;
    await this.allow(null);
    await vi.waitFor(async () => {
      const checks = await page.findAll('button', 'Check again');
      if (checks.length > 0) await page.click('button', 'Check again');
      expect(checks).toEqual([]);
    }, PATIENCE);
  }

  /** From the runtime's index: the page shows a run whose engine is gone as interrupted, whatever the index says. */
  async runningChats(): Promise<unknown> {
    const request = {
      schemaVersion: 1,
      organizationId: this.ids.organizationId,
      scope: 'all',
      taskId: null,
      workspaceHandleId: null,
      lifecycle: 'active',
      query: '',
      beforeSessionId: null,
      limit: 100,
    };
    return this.desktop.page.evaluate(
      `ostrelDesktop.localChats.listSessions(${JSON.stringify(request)}).then(({ value }) =>
        value.filter(({ state }) => state !== 'idle' && state !== 'failed').map(({ title }) => title))`,
    );
  }

  /** How often the engine holds this text as a prompt. */
  storedPrompts(text: string): number {
    using database = new DatabaseSync(this.#database, { readOnly: true, timeout: 5000 });
    return database
      .prepare(
        `SELECT 1 FROM parts JOIN messages ON messages.id = parts.message_id
         WHERE kind = 'prompt' AND json_extract(parts.data, '$.text') = ?`,
      )
      .all(text).length;
  }

  async #switchTo(organization: string): Promise<void> {
    const { page } = this.desktop;
    await page.click('button', /^Mara/);
    await page.click('menuitem', new RegExp(`^${organization}`));
    await page.find('button', new RegExp(`^Mara.*${organization}`));
  }

  async #openChat(): Promise<void> {
    await this.desktop.page.click('button', /^Chats/);
    await this.desktop.page.click('button', new RegExp(`^${this.#chatTitle}`));
  }
}

function script(prompt: string, { spoil, strike, endsProcesses }: Fault): QueuedAnswer[] {
  const slowly = (...words: string[]) => words.flatMap((word) => [{ waitMs: 80 }, word]);
  const command = endsProcesses && randomInt(2) === 0 ? 'sleep 600' : 'sleep 0.3';
  // However quick the machine is, the turn does not end before it is struck.
  const untilStruck = strike ? [{ hold: true } as const] : [];
  const answers: QueuedAnswer[] = [
    { steps: [...slowly('Looking ', 'into ', 'it.'), { call: 'bash', input: { command } }] },
    { steps: [...slowly('That ', 'is ', 'all '), ...untilStruck, `for ${prompt}`] },
  ];
  const hit = randomInt(answers.length);
  if (spoil) answers.splice(hit, 0, spoil(answers[hit]!));
  return answers.map((answer) => ({ ...answer, when: prompt }));
}

/** Throws until the page has come to rest in one of the ways that a member can go on from. */
async function outcome(member: Member, prompt: string): Promise<string> {
  const { page, control } = member.desktop;
  await control.release();
  // Whether a send arrived that met a dying engine, only the next engine can tell.
  if ((await page.findAll('StaticText', /not known yet/)).length > 0) await member.awaitEngine();
  const stored = member.storedPrompts(prompt);
  expect(await page.findAll('button', /^Stop$|Agent working/)).toEqual([]);
  expect((await member.chat.prompts()).filter((text) => text === prompt)).toHaveLength(stored);
  const said = (selector: string) =>
    page
      .evaluate(`[...document.querySelectorAll('${selector}')].map((one) => one.innerText).join()`)
      .then(String);
  if (stored === 0) {
    expect([await member.chat.draft(), await said('[aria-label="Message box"] [role=alert]')]).toEqual([
      prompt,
      expect.stringMatching(ADVICE),
    ]);
    return 'not sent';
  }
  expect([stored, await member.chat.draft()]).toEqual([1, '']);
  if ((await said('article')).includes(`all for ${prompt}`)) return 'answered';
  // Its text or its button.
  expect(await said('article [role=alert]')).toMatch(ADVICE);
  return 'advised';
}

test.runIf(FULL)(
  'trial: whatever hits a turn, its prompt is stored once, the chat comes to rest, and the member can go on',
  { timeout: TURNS * 120_000 },
  async ({ annotate }) => {
    const desktop = await Desktop.signedIn('mara');
    onTestFinished(() => desktop.dispose());
    const { page, control } = desktop;
    const member = new Member(desktop);
    await member.foundOtherOrganization();
    const outcomes: Record<string, number> = {};
    // Each round has every fault once, in an order of its own: what one leaves behind meets the others.
    const round: typeof FAULTS = [];

    for (let turn = 0; turn < TURNS; turn += 1) {
      if (round.length === 0) round.push(...FAULTS);
      const [name, fault] = round.splice(randomInt(round.length), 1)[0]!;
      const prompt = `turn ${turn}.`;
      const delay = randomInt(TURN_MS);
      await control.reset();
      if (turn % TURNS_PER_CHAT === 0) await member.beginChat(`From turn ${turn} on`);
      await control.answer(...script(prompt, fault));
      await member.chat.say(prompt);
      await wait(delay);
      const wasAdmitted = member.storedPrompts(prompt) > 0;
      await fault.strike?.(member);
      const ending = await vi
        .waitFor(() => outcome(member, prompt), PATIENCE)
        .catch(async (cause: unknown) => {
          const shown = `${await page.outline()}\n${desktop.output.slice(-4000)}`;
          throw new Error(`Turn ${turn}, ${name} after ${delay} ms. The page shows:\n${shown}`, { cause });
        });
      const reachedModel = JSON.stringify(await control.modelRequests()).includes(prompt);
      // Only a strike that comes before the admission may keep a prompt from being sent.
      if (reachedModel || wasAdmitted || !fault.strike)
        expect(member.storedPrompts(prompt), `${prompt} ${name}`).toBe(1);
      outcomes[`${name}: ${ending}`] = (outcomes[`${name}: ${ending}`] ?? 0) + 1;

      await fault.lift?.(member);
      await member.awaitEngine();
      await expect.poll(() => member.runningChats(), PATIENCE).toEqual([]);
      await page.click('textbox', 'Message');
      await page.press('Control+a');
      await page.press('Backspace');
    }

    await control.reset();
    await member.beginChat('Afterwards');
    const counts = Array.from({ length: TURNS }, (_, turn) => member.storedPrompts(`turn ${turn}.`));
    const sent = Object.entries(outcomes).filter(([key]) => !key.endsWith('not sent'));
    expect(counts.filter(Boolean)).toEqual(
      sent.flatMap(([, count]) => Array.from({ length: count }, () => 1)),
    );
    await desktop.quit();
    await vi.waitFor(async () => expect(await desktop.processes()).toEqual([]), PATIENCE);
    await annotate(JSON.stringify(outcomes));
  },
);
