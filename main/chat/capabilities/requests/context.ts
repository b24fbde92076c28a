/*
 * Gathers the state of one chat and turns it into the fields of a CapabilityContext. The chat's
 * selections are read first and mapped to names through the catalogue's index, and the remaining
 * facts come from one parallel batch of ports and bindings. Optional fields are left out of the
 * answer when they have nothing to say.
 */
import { LibrarySkillIdSchema } from '../../../contracts/agents/skill-ids.ts';
import { isItemChat } from '../../../contracts/chat/item-chat.ts';
import type { CapabilityContext } from '../../../governance/records.ts';
import { savedLogins, type ChatCall } from '../call.ts';
import { availableNames } from '../catalogue-index.ts';

/** Which tools the chat's next model request offers, and what its system message says. */
export async function chatContext(call: ChatCall, epoch: string | undefined): Promise<CapabilityContext> {
  const { ports, scope, catalog, sessionId, selections, bindings } = call;
  // Reading can also write: a selection saved under an older stamp is filtered and saved again
  // here.
  const loaded = selections.read(scope, catalog, sessionId);
  const index = selections.index(catalog);
  const skills = loaded.skills.flatMap((id) => index.skills.get(id) ?? []);
  const advisorModelId = ports.advisor.modelId(catalog);
  // A failed binding or project-files lookup counts as null or false, and Promise.try covers a
  // synchronous throw too. A rejection from one of the other three fails the whole request.
  const [{ project, memory, available }, chat, taskRetryEnabled, decides, hasProjectFiles] =
    await Promise.all([
      call.promptContexts.read(scope, sessionId, epoch, async () =>
        availableNames(catalog, await savedLogins(call)),
      ),
      bindings.get(sessionId).catch(() => null),
      ports.taskRetry(scope, sessionId),
      ports.decider.available(scope),
      Promise.try(() => ports.projectFiles.available(scope, sessionId)).catch(() => false),
    ]);
  return {
    connectorPrefixes: loaded.connectors.flatMap((id) => {
      // An id without an index entry adds nothing; a server named `files` gives the prefix
      // `files_`.
      const connector = index.connectors.get(id);
      return connector ? [`${connector.serverName}_`] : [];
    }),
    skillNames: skills.map(({ name }) => name),
    ...(skills.length > 0 && {
      skillSelectors: skills.map(({ id, name }) => ({ name, id: LibrarySkillIdSchema.parse(`skill:${id}`) })),
    }),
    ...(loaded.productCapabilities.length > 0 && { productCapabilities: loaded.productCapabilities }),
    ...(project && { project }),
    ...(chat && isItemChat(chat) && { itemWorkflowRunId: chat.workflowRunId }),
    ...(memory !== null && { memory }),
    ...(available !== '' && { available }),
    taskRetryEnabled,
    ...(bindings.inlineUi(scope, sessionId) && { inlineUiEnabled: true }),
    ...(advisorModelId !== undefined && { advisorModelId }),
    ...(decides && { decideEnabled: true }),
    ...(hasProjectFiles && { projectFilesEnabled: true }),
  };
}
