// What a member must know before allowing a change to an automation, and cannot see in its arguments.
import type { ToolApprovalWaitRequest } from '../contracts/agents/approval-requests.ts';
import { PRODUCT_TOOLS } from '../contracts/agents/product-tools.ts';
import type { AutomationApprovalFacts, AutomationCheckConnector } from '../contracts/automations/approval.ts';
import { fieldsOf, isPlainRecord, type PlainRecord } from '../contracts/values/records.ts';
import { cutWhole } from '../contracts/values/text.ts';
import type { AutomationRunners } from '../repositories/collaboration.ts';
import type { ProjectAutomation } from '../repositories/projects.ts';

interface CheckTool {
  readonly connectorId: string;
  readonly toolName: string;
}

type Catalogue = readonly {
  readonly id: string;
  readonly name: string;
  readonly faviconUrl?: string | null | undefined;
  readonly tools?: readonly { readonly name: string; readonly risk?: string | null | undefined }[];
}[];

/** All for the signed-in member and the chat that asks. */
export interface ApprovalFactsPorts {
  readonly memberId: string;
  checkTools(script: string): readonly CheckTool[] | undefined;
  integrationCatalog(): Promise<Catalogue>;
  /** The requested project, else the chat's; none for the Private project. */
  chatProject(requestedId: string | undefined): Promise<string | undefined>;
  projectAutomations(
    projectId: string,
  ): Promise<readonly Pick<ProjectAutomation, 'id' | 'runMode' | 'ownerId' | 'ownerName'>[]>;
  personName(userId: string): Promise<string | undefined>;
  runnerMode(runners: AutomationRunners): Promise<'immediate' | 'review'>;
}

type RunnerFacts = Pick<AutomationApprovalFacts, 'runner' | 'runnerAsked'>;

/** The card never understates who is asked. */
const UNKNOWN_RUNNER: RunnerFacts = { runner: null, runnerAsked: true };

/**
 * The right side comes from unchecked arguments, so it is turned into text first. `HIS` matches
 * `his`.
 */
const sameId = (left: string, right: unknown) => left.toLowerCase() === String(right).toLowerCase();

/**
 * Null means there is nothing to add to the card: another tool, or an update that neither changes
 * the runner nor brings a check script. Otherwise the runner and the check's connectors are looked
 * up side by side.
 */
export async function automationApprovalFacts(
  ports: ApprovalFactsPorts,
  request: Pick<ToolApprovalWaitRequest, 'tool' | 'arguments'>,
): Promise<AutomationApprovalFacts | null> {
  if (request.tool !== PRODUCT_TOOLS['automations.update'].runtimeName) return null;
  const update = fieldsOf(request.arguments);
  const runnerChange = isPlainRecord(update['who_runs']);
  const { script } = fieldsOf(update['check']);
  // A change of the runner is saved alone.
  const tools = !runnerChange && typeof script === 'string' ? (ports.checkTools(script) ?? []) : null;
  if (!runnerChange && !tools) return null;
  // Each lookup handles its own failure, so one cannot take the other down. Without a catalogue,
  // each connector is listed unnamed and as changing data; with no tools, the catalogue is not
  // requested.
  const [runner, catalogue] = await Promise.all([
    runnerFacts(ports, update, runnerChange).catch(() => UNKNOWN_RUNNER),
    tools?.length ? ports.integrationCatalog().catch(() => []) : [],
  ]);
  return { ...runner, runnerChange, checkConnectors: tools && automationCheckConnectors(catalogue, tools) };
}

/**
 * A requested runner comes first, then the saved automation's. Rejections are left to the caller,
 * which turns them into `UNKNOWN_RUNNER`.
 */
async function runnerFacts(
  ports: ApprovalFactsPorts,
  update: PlainRecord,
  isChange: boolean,
): Promise<RunnerFacts> {
  const { project_id: requested, automation_id: automationId } = update;
  const { mode, user_id: userId } = fieldsOf(update['who_runs']);
  const projectId = await ports.chatProject(typeof requested === 'string' ? requested : undefined);
  // Members who run their own automation are marked as asked just when the update changes the
  // runner.
  const you: RunnerFacts = { runner: { kind: 'you' }, runnerAsked: isChange };
  // Without a project there is no runner mode to look up, so the answer falls to asked.
  const eachMember = async (): Promise<RunnerFacts> => ({
    runner: { kind: 'each_member' },
    runnerAsked: projectId === undefined || (await ports.runnerMode({ projectId })) === 'review',
  });
  // A person without a known name gives a null runner, yet the mode is still looked up by id.
  const member = async (id: string, name: string | undefined): Promise<RunnerFacts> => ({
    runner: name ? { kind: 'member', name: cutWhole(name, 512) } : null,
    runnerAsked: (await ports.runnerMode({ runnerIds: [id] })) === 'review',
  });

  if (mode === 'each_member') return eachMember();
  if (mode === 'one_person' && typeof userId === 'string') {
    return sameId(userId, ports.memberId) ? you : member(userId, await ports.personName(userId));
  }
  // Reached when `who_runs` names no usable runner. Outside a project the runner is the member,
  // and there is no project list to search.
  if (projectId === undefined) return you;
  const automation = (await ports.projectAutomations(projectId)).find(({ id }) => sameId(id, automationId));
  // An automation that is not in the project's list has an unknown owner, so the card must not
  // claim that nobody is asked.
  if (!automation) return UNKNOWN_RUNNER;
  if (automation.runMode === 'each_member') return eachMember();
  return sameId(automation.ownerId, ports.memberId) ? you : member(automation.ownerId, automation.ownerName);
}

/** One for each connector, in the order of first use. A tool that the catalogue does not know counts as changing data. */
export function automationCheckConnectors(
  catalogue: Catalogue,
  tools: readonly CheckTool[],
): AutomationCheckConnector[] {
  // `Map.groupBy` keeps its keys in order of first appearance: tools of `mail`, `gone`, `wiki` and
  // `mail` again give three entries, `mail` first.
  return [...Map.groupBy(tools, ({ connectorId }) => connectorId)].map(([connectorId, used]) => {
    const entry = catalogue.find(({ id }) => id === connectorId);
    // Gives undefined for a connector without an entry or a tool list, which `every` takes as
    // false, so `changes` becomes true.
    const reads = ({ toolName }: CheckTool) =>
      entry?.tools?.some(({ name, risk }) => name === toolName && risk === 'read');
    // The name is cut before it is trimmed, and a blank or missing one becomes a null label.
    return {
      label: cutWhole(entry?.name ?? '', 256).trim() || null,
      faviconUrl: entry?.faviconUrl ?? null,
      changes: !used.every(reads),
    };
  });
}
