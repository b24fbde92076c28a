/*
 * Joins the skill tools to this chat's policy, approvals and bridge. Before a tool runs, its local
 * paths go through `authorizeSkillDirectory`, which can ask the user by way of `ask`; after a
 * `read`, the hook reports files that lie in a skill root.
 */
import path from 'node:path';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import type { ToolContext } from '../../contracts/engine/tool.ts';
import type { AskApproval } from '../../governance/policy.ts';
import { isInside } from '../../support/contained-path.ts';
import { observeToolApproval } from '../bridge/approvals.ts';
import type { PluginContext } from '../entry/context.ts';
import { authorizeSkillDirectory } from '../policy/skill-folders.ts';
import { createSkillAuthoringTools } from './authoring.ts';

/** The tools that write Library skills, and the report that makes reading a skill's file count as using the skill. */
export function createSkillHooks({ options, directory, request, timings }: PluginContext): Hooks {
  const { toolPolicy: policy, capabilityManagement, builtinSkillDirectories = {} } = options;
  if (!capabilityManagement || !policy) return {};
  const builtin = Object.values(builtinSkillDirectories);
  // The built-in folders are taken out, so reading their files is not reported as use of a skill.
  const roots = policy.readOnlyRoots.filter((root) => !builtin.includes(root));
  // Runs inside `timings.approval`, which ties the wait to its session and call.
  const ask: AskApproval = (approval, signal) =>
    timings.approval(approval.sessionId, approval.callId, () =>
      observeToolApproval(approval, signal, request),
    );
  const authorize = (place: string, { sessionID: sessionId, callID: callId, abort }: ToolContext) =>
    authorizeSkillDirectory({ policy, directory }, { sessionId, callId, ask }, place, abort);

  return {
    tool: createSkillAuthoringTools(request, authorize),

    async 'tool.execute.after'({ tool, sessionID: sessionId, callID: callId, args }) {
      const { filePath } = args;
      if (tool !== 'read' || typeof filePath !== 'string' || filePath === '') return;
      // Relative paths count from the plugin's folder.
      const file = path.resolve(directory, filePath);
      if (!roots.some((root) => isInside(root, file))) return;
      // The read is already done, so a failed report must not spoil it.
      await request({ action: 'skill.read', sessionId, callId, path: file }).catch(() => undefined);
    },
  };
}
