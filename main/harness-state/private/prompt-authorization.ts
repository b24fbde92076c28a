/*
 * Decides whether a prompt may run with its chosen model, connectors and skills, and returns the
 * provider, model and skill ids to run it with. The engine is made ready first, then each choice
 * is compared with the catalogue that engine runs with. Only for a choice missing there is the
 * currently permitted catalogue loaded, to see whether a reload would bring it. Nothing is stored
 * for the chat until every check has passed.
 */
import { LibrarySkillIdSchema } from '../../contracts/agents/skill-ids.ts';
import type { PromptAuthorization } from '../../contracts/harness/private-records.ts';
import { mapErrors, refusal } from './failures.ts';
import type { ApplicationServices } from './options.ts';
import { openAccess } from './scope.ts';

export interface PromptSelections {
  readonly organizationId: string;
  readonly selectedModelId: string;
  readonly skillSelections: readonly { readonly libraryBranchId: string }[];
  readonly connectorServerIds: readonly string[];
  readonly sessionId?: string;
}

/** Judges by what the running engine was configured with, so that something new is told apart from something lost. */
export async function authorizePrompt(
  services: ApplicationServices,
  { organizationId, selectedModelId, skillSelections, connectorServerIds, sessionId }: PromptSelections,
): Promise<PromptAuthorization> {
  const { runtime, catalog, chatCapabilities } = services;
  const { scope } = openAccess(services, organizationId);
  // Any rotation ends the authorization, because the checks that follow must describe the
  // generation that was running when the prompt came in.
  const ensureReady = async (options?: { readonly reload: true }) => {
    const engine = await mapErrors(() =>
      runtime.ensureReady({ organizationId, admittingPrompt: true, ...options }),
    );
    if (engine.disposition === 'rotated') throw refusal('runtime_rotated');
  };
  /** An engine that is replaced at once has the prompt sent again; else the member waits for the running work. */
  const reloadFor = async (
    code: 'model_not_ready' | 'connector_not_ready' | 'skill_not_ready',
    isPermittedNow: boolean,
  ) => {
    // If the reload rotates the engine, this line throws `runtime_rotated`, and the code passed in
    // is used only when the engine was not replaced.
    if (isPermittedNow) await ensureReady({ reload: true });
    return refusal(isPermittedNow ? code : 'stale_selection');
  };
  const permitted = () => mapErrors(() => catalog.loadResolvedCatalog(scope));
  const isSelected = ({ id }: { readonly id: string }) => id === selectedModelId;

  await ensureReady();
  const running = await mapErrors(() => runtime.loadExecutionCatalog(scope));
  const model = running.models.find(isSelected) ?? running.planModels.find(isSelected);
  if (!model) throw await reloadFor('model_not_ready', (await permitted()).models.some(isSelected));
  // One connector the member has lost is enough for `stale_selection`: with A and B missing and
  // only A permitted now, no reload is tried.
  const missing = connectorServerIds.filter((id) => !running.connectorServerIds.has(id));
  if (missing.length > 0) {
    const now = (await permitted()).connectorServerIds;
    throw await reloadFor(
      'connector_not_ready',
      missing.every((id) => now.has(id)),
    );
  }
  const isRunning = (branchId: string) => running.skills.some(({ id }) => id === branchId);
  const absent = skillSelections.map(({ libraryBranchId }) => libraryBranchId).filter((id) => !isRunning(id));
  if (absent.length > 0) {
    // Asked before the permitted catalogue is loaded, so a skill still awaited is refused without
    // a reload.
    if (await mapErrors(() => catalog.awaitsSkill(scope, absent))) throw refusal('skill_not_ready');
    // Unlike connectors, one permitted skill among the absent ones is enough to reload.
    const hasCome = (await permitted()).skills.some(({ id }) => absent.includes(id));
    // One that the member has lost is left out.
    if (hasCome) throw await reloadFor('skill_not_ready', true);
  }
  // Keeps the order of the selection and drops skills that the engine does not run.
  const pinned = skillSelections.flatMap(
    ({ libraryBranchId }) => running.skills.find(({ id }) => id === libraryBranchId) ?? [],
  );
  // Without a chat id the choices are checked but not stored.
  if (sessionId !== undefined) {
    await chatCapabilities.select(
      scope,
      running,
      sessionId,
      connectorServerIds,
      pinned.map(({ id }) => id),
    );
  }
  const skills = pinned.map(({ id, name }) => ({ name, id: LibrarySkillIdSchema.parse(`skill:${id}`) }));
  return { providerId: model.providerKey, modelId: selectedModelId, ...(skills.length > 0 && { skills }) };
}
