import { unused } from '../../support/testing/unused.ts';
import type { ProductApplicationOptions } from '../application.ts';

/** What the product gets from the rest of the runtime: a computer without folders, models or connectors. */
export function testCollaborators() {
  return {
    runtime: unused('runtime', { load: () => ({}) }),
    updater: unused('updater'),
    aiSetup: unused('aiSetup'),
    chats: unused('chats'),
    skills: unused('skills'),
    integrations: unused('integrations'),
    // Fails when it is called, not when the application is built, so tests without mail are not
    // disturbed.
    mailCalendar: () => Promise.reject(new Error('This test has no mail.')),
    meetings: () => Promise.reject(new Error('This test has no meetings.')),
    agentCatalogue: unused('agentCatalogue', {
      cachedModelDisplay: () => null,
      loadCatalog: async () => null,
      loadIntegrationCatalog: async () => [],
    }),
    // No title is generated.
    generateTaskTitle: async () => null,
    taskCommentAttachments: unused('taskCommentAttachments'),
    taskCommentDownloads: unused('taskCommentDownloads', { supabaseUrl: 'https://cloud.example.org' }),
    taskExecutor: unused('taskExecutor', {
      ownerClosed: () => undefined,
      relaunchUnstarted: async () => null,
    }),
    taskFolders: {
      acceptanceChoice: async () => null,
      observeTasks: async () => undefined,
      // Hands back the very task it was given, without adding anything about folders.
      displayTask: (task) => task,
    },
    workspaceCatalogue: { list: async () => [] },
    sharedWorkspaces: unused('sharedWorkspaces', { sharedIdOf: () => null }),
    projectCopies: unused('projectCopies'),
    projectFolders: () => Promise.reject(new Error('This test has no folders.')),
    onRecurrencesChanged: () => undefined,
  } satisfies Partial<ProductApplicationOptions>;
}
