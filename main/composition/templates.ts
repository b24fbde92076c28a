/*
 * Builds the handler that runs template commands for chats. One TemplateCommands instance serves
 * all requests, while the chat's project look-up is made per request from its scope. Each call
 * passes scope, catalogue and that look-up to execute, together with the caller's input and abort
 * signal.
 */
import type { DesktopChatCapabilities } from '../chat/capabilities.ts';
import { TemplateCommands } from '../chat/templates.ts';
import { roleRefusalSentence } from '../contracts/product/role-refusal.ts';
import type { CoordinatorOptions } from '../generations/coordinator.ts';
import { chatProjects, type ChatProjectNeeds, type ProductToolContext } from './product-tools.ts';

/** Answers the template tools of every chat. */
export function templateRequests(
  context: Pick<ProductToolContext, 'cloud' | 'product'>,
  projects: ChatProjectNeeds,
  capabilities: Pick<DesktopChatCapabilities, 'assertToolsetLoaded' | 'retrySettingsPrivate'>,
): CoordinatorOptions['templateRequest'] {
  const { cloud } = context.cloud;
  const commands = new TemplateCommands({
    capabilities,
    cloud: cloud.templateAuthoring,
    // Turns the cloud's explanation into a sentence for the chat. An empty result is passed on
    // unchanged, meaning there is no refusal to report.
    async roleRefusal(projectId, signal) {
      const refusal = await cloud.projects.explainRoleRefusal({ projectId, action: 'templates' }, signal);
      return refusal && roleRefusalSentence(refusal);
    },
    refresh: (scope) => context.product.productSync.committed('authoring', scope),
  });
  return (scope, catalog, input, signal) =>
    commands.execute({ scope, catalog, chatProject: chatProjects(context, projects, scope) }, input, signal);
}
