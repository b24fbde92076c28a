/*
 * Wires up the skill services for the signed-in desktop: storage transfer, working folders,
 * publishing, installing and discovery on the computer. The publisher and the installer share one
 * lifetime object, made from the session. Chats reach skills through authoringRequest and the
 * window through service, and both work with the same publisher and editable packages. On
 * shutdown, stop ends the shared lifetime and then waits for the installer.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import type { CoordinatorOptions } from '../generations/coordinator.ts';
import {
  AgentSkillEdits,
  CloudEditableSkillPackageResolver,
  computerSkillRoots,
  executeSkillAuthoring,
  LocalSkillDiscoveryService,
  NativeDesktopSkillPackageChooser,
  NativeSkillPackageService,
  SkillPublisher,
  SkillWorkspaces,
  SupabaseSkillPackageTransport,
} from '../skills/authoring.ts';
import { DesktopSkillPackageResolver, SkillPackageScopeLifetime } from '../skills/install.ts';
import { sha256 } from '../support/digest.ts';
import type { ApplicationContext } from './context.ts';

export type Skills = Awaited<ReturnType<typeof createSkills>>;

export async function createSkills({ cloud, files, options, product, record }: ApplicationContext) {
  const { session, configuration } = cloud;
  const { library } = cloud.cloud;
  // Links inside the skills' folders are refused, but a profile may well lie behind one.
  const userData = await realpath(options.userDataPath);
  // Unlike the profile folder above, a home folder that cannot be resolved does not fail the
  // start: the path is used as given.
  const home = await realpath(options.homePath).catch(() => options.homePath);
  const storage = {
    ...configuration,
    // Asks the session for each request instead of holding a token, so a renewed token is picked
    // up.
    getAccessToken: (signal: AbortSignal) => session.waitForAccessToken(signal),
    fetch: cloud.fetch,
  };
  const workspaces = new SkillWorkspaces(path.join(userData, 'private', 'skill-workspaces'));
  const transfer = new SupabaseSkillPackageTransport(storage);
  const lifetime = new SkillPackageScopeLifetime(session);
  const publisher = new SkillPublisher({ cloud: library, transfer, workspaces, lifetime });
  const rootDirectory = path.join(userData, 'harness', 'skills');
  const installer = new DesktopSkillPackageResolver({ rootDirectory, storage, lifetime, record });
  const editablePackages = new CloudEditableSkillPackageResolver(library, installer);
  const edits = new AgentSkillEdits({ editablePackages, publisher, workspaces });
  const dialog = files.nativeDialogs;
  const roots = computerSkillRoots(home, process.env['XDG_CONFIG_HOME']);

  const authoringRequest: CoordinatorOptions['skillAuthoringRequest'] = (
    scope,
    catalog,
    request,
    signal,
    authorize,
  ) => {
    const refresh = () => product.productSync.committed('authoring', scope);
    // The award is captured for this scope before the work begins and handed on as onSaved. The
    // event id is a digest of session and call, so the same call repeated yields the same id, and
    // another call in that session a different one.
    const onSaved = product.achievementService.captureAward(scope, ['skill_builder'], {
      kind: 'skill-publication',
      eventId: `skill-${sha256(`${request.sessionId}-${request.callId}`)}`,
    });
    return executeSkillAuthoring(
      { scope, catalog, edits, publisher, library, authorize, refresh, onSaved },
      request,
      signal,
    );
  };
  return {
    installer,
    authoringRequest,
    service: new NativeSkillPackageService({
      discovery: new LocalSkillDiscoveryService({ roots, dialog }),
      chooser: new NativeDesktopSkillPackageChooser(dialog),
      editablePackages,
      publisher,
    }),
    // Disposal comes before the wait, so the installer is awaited with its lifetime already ended.
    async stop(): Promise<void> {
      lifetime.dispose();
      await installer.idle();
    },
  };
}
