/*
 * Runs the daily pass over a member's chat from end to end: two messages are sent, a digest is
 * made of them, and a memory agent turns the digest into a fact file. The application and the
 * backend are started first, then the chat is held through the relay, then the model's answers are
 * queued, and only then does a second project memory with its own clock start. What it did is read
 * from the diagnostic events it records, from the memory folder on disk and from the instructions
 * that a chat would get.
 */
import { mkdir, mkdtemp, readdir, readFile, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createProjectMemory } from '../main/composition/memory.ts';
import { relayValue } from '../main/composition/relay-value.ts';
import type { DiagnosticRequest } from '../main/contracts/diagnostics/events.ts';
import { HarnessSessionSchema } from '../main/contracts/harness/sessions.ts';
import type { MemoryClock } from '../main/projects/memory.ts';
import { systemScheduler } from '../main/support/deadline.ts';
import { removeSealedTree } from '../main/support/remove-tree.ts';
import { BackendControl } from '../standins/backend/control/listener.ts';
import { startBackend } from '../standins/backend/main.ts';
import { runtimeSettings } from '../standins/backend/settings.ts';
import { buildDevelopment } from '../tooling/build.ts';
import { startWindowless } from './testing/windowless.ts';

// The daily pass with the real application, engine and backend. It runs without a window, so that it can have a clock of its own.

const PATIENCE = { timeout: 60_000 };

/** Near the end of the next working day. */
function eveningClock(): MemoryClock {
  const evening = new Date();
  // Sunday is 0 and Saturday 6, and both leave no remainder by 6. From a Friday this steps to
  // Saturday, Sunday and then Monday, where 1 ends the loop. At least one day is added, even on a
  // working day.
  do evening.setUTCDate(evening.getUTCDate() + 1);
  while (evening.getUTCDay() % 6 === 0);
  evening.setUTCHours(17, 30);
  // The time stands still at that evening, and the zone is UTC because the hour was set in UTC.
  // Waits of up to two seconds are skipped, while a longer one keeps its real length: 1500 becomes
  // 0, 5000 stays 5000.
  return {
    now: () => evening.getTime(),
    random: () => 0,
    timeZone: () => 'UTC',
    schedule: (delay, callback) => systemScheduler.schedule(delay <= 2000 ? 0 : delay, callback),
  };
}

async function signedInApplication() {
  await buildDevelopment();
  // The folder for temporary files may be a symbolic link. With the real path, paths that the
  // application resolves can be compared with those built here.
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'ostrel-memory-')));
  const backend = await startBackend({ control: true });
  const log: DiagnosticRequest[] = [];
  const member = { email: 'tomas@northfold.example', password: backend.password ?? '' };
  const runtime = await startWindowless(
    { folder, environment: runtimeSettings(backend), ...member },
    { record: (event) => void log.push(event) },
  );
  // The application stops before the backend that it talks to, and the folder goes last, when
  // nothing writes to it any more.
  onTestFinished(async () => {
    await runtime.stop();
    await backend.close();
    await removeSealedTree(folder);
  });
  const { application } = runtime;
  const organizationId = application.cloud.session.snapshot.organizations[0]?.id ?? '';
  const control = new BackendControl(backend.control ?? expect.unreachable());
  return { application, control, log, organizationId };
}

test('a member’s chat is digested, and the memory agent turns the digest into facts', async () => {
  const { application, control, log, organizationId } = await signedInApplication();
  const { catalog, chat, harness, projects } = await application.agents.load();
  const { relay } = harness;
  const { projectDirectory, projectWorkspaces } = projects;
  // waitUntil hands on the first truthy value, so this is the project itself, once the directory
  // knows it.
  const project = await vi.waitUntil(
    () => projectDirectory.get(projectDirectory.privateProjectId() ?? ''),
    PATIENCE,
  );
  const scope = application.cloud.localData.access?.scope ?? expect.unreachable();
  await vi.waitUntil(() => application.engine.isReadyForScope(scope), PATIENCE);
  const folder = path.join((await projectWorkspaces.folder(project)) ?? '', '.ostrel', 'memory', project.id);
  await mkdir(path.join(folder, 'facts'), { recursive: true });
  // Laid down beforehand so that the agent has something to clear away; it is the one archived
  // file in the events below.
  await writeFile(path.join(folder, 'facts', 'bag-size (1).md'), 'A conflict copy.');

  const place = { organizationId, taskId: null, workspaceHandleId: null, parentSessionId: null };
  const created = await relayValue(relay, 'sessions.create', { schemaVersion: 1, ...place, title: 'Bags' });
  const sessionId = HarnessSessionSchema.parse(created).id;
  const selectedModelId = await catalog.loadDefaultModelId(scope);
  for (const text of ['From now on a bag holds sixty kilos', 'Thank you']) {
    // The promise and the subscription are made before the message is sent, or a quick answer
    // could finish unheard. The second message waits for the end of the first.
    const finished = Promise.withResolvers<void>();
    const stop = relay.subscribe((event) => event.kind === 'execution.finished' && finished.resolve());
    const nothing = {
      attachmentHandleIds: [],
      workspaceReferenceIds: [],
      skillSelections: [],
      connectorServerIds: [],
    };
    const prompt = { text, selectedModelId, selectedAgent: null, modelVariant: null, ...nothing };
    await relayValue(relay, 'messages.send', { schemaVersion: 1, sessionId, ...prompt });
    await finished.promise;
    stop();
  }
  await vi.waitUntil(() => !relay.hasRunningWork(), PATIENCE);

  const digest = '## Possible facts\n- [project] A bag holds sixty kilos.\n## Lessons\nNothing new.';
  const fact = '---\nname: bag-size\ndescription: "A bag holds sixty kilos"\ntype: project\n---\n\nSixty.\n';
  // One new fact, then the copy is read and overwritten with the word DELETE. The pass must count
  // this as one added and one archived.
  const calls = [
    { call: 'write', input: { filePath: 'facts/bag-size.md', content: fact } },
    { call: 'read', input: { filePath: 'facts/bag-size (1).md' } },
    { call: 'write', input: { filePath: 'facts/bag-size (1).md', content: 'DELETE' } },
  ];
  // The digest is matched by the member's own words, the agent's answers by the account's file
  // name. A tool call ends an answer, so the three calls and the closing text are four answers.
  await control.answer(
    { for: 'text', when: 'Member: From now on a bag holds sixty kilos', steps: [digest] },
    ...[...calls, 'Added one fact.'].map((step) => ({ when: `${scope.accountId}.md`, steps: [step] })),
  );
  const { modelText } = chat;
  const daily = createProjectMemory(application, {
    projects,
    catalog,
    modelText,
    relay,
    clock: eveningClock(),
  });
  daily.scheduler.start();
  const ofMemory = () => log.filter(({ component }) => component === 'project-memory');
  await vi.waitUntil(() => ofMemory().some(({ code }) => code.startsWith('dream.')), PATIENCE);
  // Stopped before the disk is looked at, so that no further pass can change it in between.
  await daily.scheduler.stop();

  // Order and length count for an array: exactly one digest, and after it one dream.
  expect(ofMemory().filter(({ code }) => /^(digest|dream)\./.test(code))).toMatchObject([
    { code: 'digest.finished', attributes: { outcome: 'written', count: 1 } },
    { code: 'dream.finished', attributes: { outcome: 'completed', added: 1, archived: 1 } },
  ]);
  expect(await readFile(path.join(folder, 'facts', 'bag-size.md'), 'utf8')).toBe(fact);
  expect(await readdir(folder)).toEqual(['archive', 'digests', 'dream-state.json', 'facts']);
  expect(await daily.instructions(scope, sessionId)).toContain(
    '- [project] bag-size: A bag holds sixty kilos',
  );
  // The hidden chat and its copy of the memory are gone.
  const chats = await projects.bindings.listAll('active');
  expect(chats.map((binding) => binding.sessionId)).toEqual([sessionId]);
});
