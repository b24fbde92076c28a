/*
 * Starts a local backend, a signed-in desktop with a temporary folder, and an agent on that
 * desktop, then offers helpers that set up and inspect state. Tool calls go through the agent,
 * while `rows`, `row` and the direct commands use a second sign-in of the same person, so a test
 * can compare a tool's answer with what the backend holds. The `runs` map links the two sides:
 * `run` claims a task at the backend and records it there, where the agent's execution lookup
 * finds it. A test ends by calling `close`.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { startBackend } from '../../../standins/backend/main.ts';
import { COLLECTIONS, type Collection } from '../../../standins/backend/store/collections.ts';
import { Desktop } from '../../../standins/backend/testing/desktop.ts';
import { desktopWithFolders } from '../../composition/testing/projects.ts';
import type { ProductToolHost } from '../../generations/product-session.ts';
import { removeTree } from '../../support/remove-tree.ts';
import type { TaskExecution } from '../ports.ts';
import { connectAgent, type TestAgent } from './agent.ts';

export const SUPPLIERS = 'Supplier onboarding';
/**
 * Every week on Monday at 09:00, since weekdays count from Monday as 1.
 */
export const WEEKLY = { kind: 'weekly', every: 1, days: [1], time: '09:00' };

export type World = Awaited<ReturnType<typeof startWorld>>;
export type Chat = Awaited<ReturnType<TestAgent['chat']>>;

/** The local backend, Mara's desktop, and her agent. */
export async function startWorld(services: Partial<ProductToolHost> = {}) {
  // `mkdtemp` adds a random suffix, so worlds that run side by side get separate folders.
  const folder = await mkdtemp(path.join(tmpdir(), 'product-tools-'));
  const backend = await startBackend();
  // Both sign-ins need just the backend, so they can run at the same time.
  const [desktop, bare] = await Promise.all([
    desktopWithFolders(backend, folder, 'mara'),
    Desktop.signedIn(backend, 'mara'),
  ]);
  /** By task and chat, as the task executor would report it. */
  const runs = new Map<string, TaskExecution>();
  // The lookup reads `runs` when it is called, so entries added later count. A task claimed for
  // one chat is still `missing` for another, because the key joins both ids. `services` follows
  // and may replace the lookup.
  const agent = await connectAgent(desktop, {
    resolveTaskExecution: async (taskId, sessionId) =>
      runs.get(taskId + sessionId) ?? { state: 'missing', attention: null },
    ...services,
  });
  const rows = (table: Collection, filter: Record<string, string> = {}) => {
    // Turns each filter into an equality test: `{ title: 'A' }` becomes `title: 'eq.A'`.
    const equal = Object.entries(filter).map(([column, value]) => [column, `eq.${value}`]);
    return bare.rows(table, {
      select: Object.keys(COLLECTIONS[table]).join(','),
      ...Object.fromEntries(equal),
    });
  };
  // Gives undefined when nothing matches, so the helpers below that destructure the result throw
  // if their row does not exist.
  const row = async (table: Collection, filter: Record<string, string>) => (await rows(table, filter))[0];
  return {
    backend,
    folder,
    desktop,
    agent,
    /** Mara at the backend, past the desktop. */
    bare,
    runs,
    rows,
    row,
    // Matches the start of the email address and takes the first member found; with no match it
    // returns an empty string and does not throw.
    userId: (person: string) => backend.members.find(({ email }) => email.startsWith(person))?.id ?? '',

    /** Claims an agent task for the chat, as the task executor would. */
    async run(taskId: string, chat: Chat) {
      // The same launch id goes into the claim and into `runs`, so the agent is told of the launch
      // that the backend knows.
      const launchId = randomUUID();
      const { revision } = await row('tasks', { id: taskId });
      const claim = { target_task_id: taskId, launch_id: launchId, owner_device_id: randomUUID() };
      await bare.rpc('claim_task_agent', { ...claim, expected_revision: revision, automatic: false });
      // Recorded after the claim, so a claim that throws leaves no current run behind.
      runs.set(taskId + chat.sessionId, { state: 'current', launchId, attention: null });
    },

    /** An agent task that may wake up so often. */
    async waitingTask(chat: Chat, wakeUps: number): Promise<string> {
      const definition = { title: 'Wait for the reply', execution_type: 'agent', instructions: 'Wait.' };
      const { task } = await chat.data('tasks.create', { definition, suggestion: true });
      const saved = await row('tasks', { id: task.task_id });
      // The command takes each column under a `task_` prefix, so `title` becomes `task_title`. The
      // saved values are sent back to keep them as they are.
      const fields = ['description', 'due_on', 'execution_type', 'instructions', 'output_hash', 'priority']
        .concat('result_data', 'result_text', 'reviewer_id', 'scheduled_for', 'title')
        .map((column) => [`task_${column}`, saved[column]]);
      // The copied fields come first so that the empty description replaces the copied one.
      // `wakeUps` is stored as the retry limit, which is the point of this update.
      await bare.rpc('update_task_command', {
        ...Object.fromEntries(fields),
        task_description: '',
        task_agent_configuration: { retry_limit: wakeUps },
        target_task_id: saved.id,
        expected_revision: saved.revision,
        command_key: randomUUID(),
      });
      return saved.id;
    },

    /** The arguments that start one more supplier. */
    async supplierLaunch(title: string) {
      const template = await row('workflow_templates', { title: SUPPLIERS });
      // Relies on the template's entity having at least two fields, in this order: the first gets
      // the text and the second the number. Values are keyed by field id.
      const [origin, bags] = template.definition.settings.workflow_board.entity.fields;
      return {
        title,
        template_id: template.id,
        expected_revision: template.revision,
        expected_content_hash: template.content_hash,
        entity_data: { [origin.id]: 'Kenya', [bags.id]: 10 },
      };
    },

    /** The arguments that automate a task template. */
    async automation(title = 'Weekly stock check') {
      const { library_branch_id: branchId } = await row('task_templates', { title });
      // The expected revision is that of the library branch, not of the task template row that led
      // to it.
      const { revision } = await row('library_branches', { id: branchId });
      return { template_branch_id: branchId, expected_template_revision: revision, schedule: WEEKLY };
    },

    async close() {
      // Closes in the reverse order of starting, and removes the folder last, once the desktop
      // that was given it has closed.
      await agent.close();
      await desktop.close();
      await backend.close();
      await removeTree(folder);
    },
  };
}

/** The update that changes nothing of a listed automation. */
export function automationAsListed(listed: any) {
  const { automation_id, template_branch_id, expected_template_revision, schedule, active } = listed;
  const { time_zone, due_after_days, due_day_kind, revision } = listed;
  const template = { template_branch_id, expected_template_revision };
  // `revision` is sent as `expected_revision`. `check` and `who_runs` are left out on purpose,
  // since the update input treats their absence as keeping what is saved.
  return {
    automation_id,
    expected_revision: revision,
    ...template,
    schedule,
    active,
    time_zone,
    due_after_days,
    due_day_kind,
  };
}
