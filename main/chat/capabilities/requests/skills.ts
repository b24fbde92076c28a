/*
 * Decides whether a chat may open a skill and records the skills it has used. openSkill works in
 * two phases: before opening it only checks and returns the directory, and afterwards it records.
 * noteSkillRead reaches the same record step from a file path, and activate does the saving for
 * both.
 */
import { realpath } from 'node:fs/promises';
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { CapabilityRequestOf } from '../../../governance/bridge.ts';
import type { ResolvedSkill } from '../../../governance/catalogue.ts';
import { MAX_LOADED_CAPABILITIES } from '../../../governance/records.ts';
import { isInside } from '../../../support/contained-path.ts';
import type { ChatCall } from '../call.ts';

/** The plugin asks before it opens a Library skill, and reports afterwards. */
export async function openSkill(call: ChatCall, { id, callId, phase }: CapabilityRequestOf<'skill'>) {
  const { selections, scope, catalog, sessionId } = call;
  // The index is keyed by the bare id, so `skill:abc` is looked up as `abc`.
  const skill = selections.index(catalog).skills.get(id.slice('skill:'.length));
  if (!skill || call.isSkillDamaged(skill.directory)) throw new CapabilityFailure('resource_not_found');
  if (phase === 'after') return activate(call, skill, callId);
  const { skills } = selections.read(scope, catalog, sessionId);
  // A skill that is already loaded may be opened again at the limit, since it takes no new place.
  if (!skills.includes(skill.id) && skills.length >= MAX_LOADED_CAPABILITIES) {
    throw new CapabilityFailure('limit_exceeded');
  }
  return { allowed: true, name: skill.name, id, directory: skill.directory };
}

/** Reading a file of an installed skill counts as loading the skill. */
export async function noteSkillRead(call: ChatCall, { path, callId }: CapabilityRequestOf<'skill.read'>) {
  const { selections, scope, catalog, sessionId } = call;
  // Both forms are compared, so a read through a symbolic link can still find its skill. If the
  // path cannot be resolved, the given one is used alone.
  const paths = [path, await realpath(path).catch(() => path)];
  const skill = catalog.skills.find(
    ({ directory }) => paths.some((read) => isInside(directory, read)) && !call.isSkillDamaged(directory),
  );
  const { skills } = selections.read(scope, catalog, sessionId);
  // Answers instead of throwing, because the read is only noted here, not permitted or refused.
  if (!skill || skills.includes(skill.id) || skills.length >= MAX_LOADED_CAPABILITIES)
    return { recorded: false };
  return activate(call, skill, callId);
}

async function activate(
  { selections, usage, scope, catalog, sessionId }: ChatCall,
  skill: ResolvedSkill,
  callId: string,
) {
  // Saved before the usage record, so the skill stays loaded even if recording the activation
  // fails.
  selections.add(scope, catalog, sessionId, { skills: [skill.id] });
  await usage.recordSkillActivation({
    configuration: catalog.effectiveConfiguration,
    sessionId,
    callId,
    skill,
  });
  return { recorded: true };
}
