/*
 * Judges whether a recipient has the folders, connectors and skills that received tasks need. Each
 * check uses `gather` to reduce the tasks to distinct needs, compares these with the device or a
 * freshly read catalogue, and returns one finding per need. `checkDependencies` joins the findings
 * into a report of rows, keeps the reasons of the open ones as evidence, and passes on the folder
 * chosen for each task.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { cutText } from '../../contracts/values/text.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import {
  parseDependencyReport,
  type DependencyRow,
  type DependencyTarget,
} from '../../contracts/work-items/received-dependencies.ts';
import { resolveSkillDependency } from '../../contracts/work-items/skill-pins.ts';
import type { SkillVersion } from '../../governance/catalogue.ts';
import type { ReceivedDependencySource, ReceivedTask } from './source.ts';

/**
 * The label is not compared, so a folder that merely has another name here does not count as
 * different.
 */
const WORKSPACE_FIELDS = ['id', 'owner_id', 'device_id', 'shared_id'] as const;

type Load<Entry> = (
  scope: LocalDataScope,
  signal: undefined,
  freshness: 'refresh',
) => Promise<readonly Entry[]>;

/** What the member's policy lets their agents use. */
export interface DependencyCatalogue {
  readonly loadIntegrationCatalog: Load<{
    readonly id: string;
    readonly name: string;
    readonly connection: { readonly status: string; readonly ownerMode?: string | null };
  }>;
  readonly loadSkillVersions: Load<SkillVersion>;
}

export interface DependencyWorkspaces {
  /** This device's selection for a received folder; rejects when it has none. `locate` lets the member choose it. */
  resolveDependency(received: WorkspaceSelection, locate?: boolean): Promise<WorkspaceSelection>;
}

interface Check {
  readonly catalogue: DependencyCatalogue;
  readonly workspaces: DependencyWorkspaces;
  readonly scope: LocalDataScope;
  readonly target: DependencyTarget;
  readonly source: ReceivedDependencySource;
  /** After a setup, what is still absent is not going to be installed. */
  readonly afterSetup: boolean;
}

/** A row, with why it is not ready in words for the diagnostics. */
type Finding = DependencyRow & { readonly reason: string };

export type DependencyCheck = Awaited<ReturnType<typeof checkDependencies>>;

export async function checkDependencies(check: Check) {
  const { hash, revision, pending } = check.source;
  const { folders, choices } = await checkWorkspaces(check);
  const findings = [...folders, ...(await Promise.all([checkConnectors(check), checkSkills(check)])).flat()];
  const open = findings.filter(({ status }) => status !== 'ready');
  // The reasons are for the diagnostics and stay out of the report. A source without needs has no
  // rows and counts as ready.
  const rows = findings.map(({ reason: _reason, ...row }) => row);
  return {
    report: parseDependencyReport({
      target: check.target,
      hash,
      revision,
      pending,
      ready: open.length === 0,
      rows,
    }),
    evidence: open.map(({ kind, status, reason }) => `${kind} ${status} ${reason}`),
    /** By task: the folder that the cloud is to store for it. */
    choices,
  };
}

/**
 * The shared id goes first, so two selections with different ids but the same `shared_id` become
 * one row.
 */
export function workspaceIdentity({ id, shared_id: sharedId }: WorkspaceSelection): string {
  return sharedId ?? id;
}

/** Each need once, in the order first seen, with the tasks that have it. */
function gather<Need>(
  tasks: readonly ReceivedTask[],
  needs: (task: ReceivedTask) => readonly Need[],
  key: (need: Need) => string,
) {
  // A Map keeps the order of insertion, and the first need seen stands for later ones with the
  // same key. The Set counts a task once even if it names a need twice.
  const found = new Map<string, { need: Need; users: Set<ReceivedTask> }>();
  for (const task of tasks) {
    for (const need of needs(task)) {
      const entry = found.get(key(need)) ?? { need, users: new Set() };
      found.set(key(need), entry);
      entry.users.add(task);
    }
  }
  return [...found.values()].map(({ need, users }) => ({
    need,
    users,
    tasks: [...users].map(({ title }) => title),
  }));
}

async function checkWorkspaces({ workspaces, source, target }: Check) {
  const folders: Finding[] = [];
  const choices: Record<string, WorkspaceSelection> = {};
  const isLive = target.kind === 'task' || target.kind === 'workflow';
  for (const { need, users, tasks } of gather(
    source.tasks,
    ({ workspace }) => (workspace ? [workspace] : []),
    workspaceIdentity,
  )) {
    const row = { kind: 'workspace', id: workspaceIdentity(need), label: need.label, tasks } as const;
    // `locate` is not passed, so a check does not ask the member to choose a folder. A rejection
    // becomes a 'missing' row here instead of ending the whole check, and the tasks concerned get
    // no entry in `choices`.
    const [outcome] = await Promise.allSettled([workspaces.resolveDependency(need)]);
    if (outcome.status === 'rejected') {
      folders.push({ ...row, status: 'missing', reason: `resolve=${errorName(outcome.reason)}` });
      continue;
    }
    const resolved = outcome.value;
    // For a task or workflow, a matching shared id is enough, even if the folder has another id or
    // device here. Otherwise the fields are compared one by one. If the received folder has no
    // `shared_id` and nothing else differs, that counts as equal; if `device_id` differs too, both
    // fields are returned and the row becomes 'install'.
    const differences = (received: WorkspaceSelection) => {
      if (isLive && resolved.shared_id === row.id) return [];
      const fields = WORKSPACE_FIELDS.filter((field) => received[field] !== resolved[field]);
      return fields.join() === 'shared_id' && received.shared_id === undefined ? [] : fields;
    };
    for (const { id, workspace } of users) {
      // Tasks under one identity may have received different selections, so each is compared by
      // its own. It keeps that one if nothing differs, and otherwise takes this device's.
      choices[id] = workspace && differences(workspace).length === 0 ? workspace : resolved;
    }
    const differs = differences(need).join();
    folders.push({ ...row, status: differs === '' ? 'ready' : 'install', reason: `differs=${differs}` });
  }
  return { folders, choices };
}

async function checkConnectors({ catalogue, scope, source }: Check): Promise<Finding[]> {
  const needed = gather(source.tasks, ({ connectorIds }) => connectorIds, String);
  if (needed.length === 0) return [];
  const { entries, failure } = await load(catalogue.loadIntegrationCatalog(scope, undefined, 'refresh'));
  return needed.map(({ need: id, tasks }) => {
    const entry = entries.find((known) => known.id === id);
    const row = { kind: 'connector', id, label: entry?.name ?? 'Connector', tasks } as const;
    // Absence means 'policy' only when the catalogue was read. After a failed read nothing is
    // known about the connector, so the row is 'unavailable'.
    if (!entry)
      return {
        ...row,
        status: failure ? 'unavailable' : 'policy',
        reason: `id=${id} ${failure ?? 'catalog=absent'}`,
      };
    const { status, ownerMode } = entry.connection;
    // 'available' is enough only with the owner mode 'none'. With another mode, or without one,
    // the member still has to connect.
    const isReady = status === 'connected' || (status === 'available' && ownerMode === 'none');
    return {
      ...row,
      status: isReady ? 'ready' : 'connect',
      reason: `id=${id} connection=${status} owner=${ownerMode ?? 'unknown'}`,
    };
  });
}

async function checkSkills({ catalogue, scope, source, afterSetup }: Check): Promise<Finding[]> {
  const needed = gather(
    source.tasks,
    ({ skills }) => skills,
    (pin) => pin.libraryBranchId,
  );
  if (needed.length === 0) return [];
  const { entries, failure } = await load(catalogue.loadSkillVersions(scope, undefined, 'refresh'));
  return needed.map(({ need: pin, tasks }) => {
    const { libraryBranchId: branch, revision } = pin;
    const version = resolveSkillDependency(pin, entries);
    const family = entries.filter(({ lineageRootId }) => lineageRootId === pin.lineageRootId).length;
    // A pin that does not resolve is 'install' before a setup. After one, or when the catalogue
    // could not be read, the same pin is 'unavailable'.
    return {
      kind: 'skill',
      id: `${branch}:${revision}`,
      label: version?.label ?? source.skillLabels.get(branch) ?? 'Skill',
      status: version ? 'ready' : afterSetup || failure ? 'unavailable' : 'install',
      tasks,
      reason: `branch=${branch} pinned=${revision} ${failure ?? `catalog=absent family=${family} skills=${entries.length}`}`,
    };
  });
}

/** A catalogue that cannot be read makes its rows unavailable, and leaves the others to be judged. */
async function load<Entry>(read: Promise<readonly Entry[]>) {
  try {
    return { entries: await read, failure: undefined };
  } catch (error) {
    return { entries: [], failure: `catalog=failed:${errorName(error)}` };
  }
}

function errorName(error: unknown): string {
  // Takes the name and not the message, so the text of an error does not reach the evidence.
  return error instanceof Error ? cutText(error.name, 40) : 'unknown';
}
