/*
 * Runs recurring automations: the scheduler finds what is due, `checkRunner` gives the script its
 * surroundings and runs it, and changes are announced to local data, tasks and product sync. The
 * same script runner, test store and PDF reader also go out as `scripts`, for use in chats. A
 * third part gathers the facts shown when a chat asks for approval of an automation. Scope is
 * bound at different points: a due check carries its own, while the chat scripts pass it with the
 * call.
 */
import { automationApprovalFacts } from '../automations/approval-facts.ts';
import { TaskRecurrenceScheduler, type DueCheck } from '../automations/scheduler.ts';
import {
  ConnectorToolNames,
  runAutomationCheck,
  scriptDirectory,
  unattendedScriptFiles,
  type AutomationCheckTests,
  type CheckedMeeting,
} from '../automations/scripts.ts';
import type { DesktopChatCapabilities, ChatCapabilityPorts } from '../chat/capabilities.ts';
import type { DesktopDecider } from '../chat/models.ts';
import { signedInScope } from '../cloud/session.ts';
import { applicationPlaces, userProtectedRoots } from '../engine/policy-roots.ts';
import type { CoordinatorOptions } from '../generations/coordinator.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import { subscribeSchedulerData } from '../local-data/scheduler-data.ts';
import { checkedMeeting, type MeetingReads } from '../meetings/follow-up.ts';
import type { ScriptRunner } from '../scripts/script-runner.ts';
import { monotonicClock } from '../support/clock.ts';
import type { createConnectors } from './connectors.ts';
import type { ApplicationContext } from './context.ts';
import type { Media } from './media.ts';
import { chatProjects } from './product-tools.ts';
import type { ProjectServices } from './projects.ts';

interface AutomationNeeds {
  readonly scriptRunner: ScriptRunner;
  readonly checkTests: AutomationCheckTests;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly capabilities: DesktopChatCapabilities;
  readonly decider: DesktopDecider;
  readonly connectors: ReturnType<typeof createConnectors>;
  readonly projects: ProjectServices;
  readonly media: Media;
  /**
   * Handed on uncalled to `checkedMeeting`, because the meeting service is built after the
   * automations.
   */
  readonly meetings: MeetingReads;
  /** The executor is built later. */
  readonly wakeTasks: () => void;
}

export type Automations = ReturnType<typeof createAutomations>;

/** The scheduler with its checks, and what the scripts of chats need. */
export function createAutomations(context: ApplicationContext, needs: AutomationNeeds) {
  const { localData, session, cloud } = context.cloud;
  const runCheck = checkRunner(context, needs);
  const scheduler = new TaskRecurrenceScheduler({
    // Reads the snapshot on each call, so the scheduler follows a change of member or organization
    // without being rebuilt.
    scope: () => signedInScope(session.snapshot),
    subscribe(listener) {
      // The listener hears both sign-in changes and changes of the scheduler's data. The returned
      // function drops both subscriptions together; losing one of them would leave the listener
      // attached after the scheduler has let go.
      const subscriptions = [session.subscribe(listener), subscribeSchedulerData(localData, listener)];
      return () => subscriptions.forEach((unsubscribe) => unsubscribe());
    },
    local() {
      // Without open local data there is no store to schedule from, and null says so. Scope, cache
      // and store are then taken from one `access` object, so they belong together even if the
      // access changes later.
      if (!localData.access) return null;
      const { scope, cache, automationStore: store } = localData.access;
      return {
        scope,
        store,
        // True when the cache holds a record for each entry: with two records of which one is
        // missing, the answer is false. An empty list counts as confirmed, since `every` holds for
        // no elements.
        confirmed: ({ records }) =>
          records.every(({ collection, id }) => cache.getRecord(scope, collection, id)),
      };
    },
    cloud: cloud.collaboration,
    connectors: async (scope, signal) =>
      (await needs.catalog.loadResolvedCatalog(scope, signal)).connectorServerIds,
    runCheck,
    // Local listeners hear of the change first, then the task executor is woken, and last the
    // product sync is told. That last promise is not awaited, so the scheduler does not wait for
    // it.
    changed(targets) {
      localData.notifyAutomationChanged();
      needs.wakeTasks();
      void context.product.productSync.committed('automation', undefined, targets);
    },
    record: context.record,
  });

  const scripts: CoordinatorOptions['scripts'] = {
    runner: needs.scriptRunner,
    tests: needs.checkTests,
    pdfText: needs.media.pdfText,
    cloud: cloud.collaboration,
    // Here the caller supplies the scope within `call`. The check runner below passes the rest of
    // the arguments and puts in the scope of the due check itself.
    callTool: (...call) => needs.connectors.calls.executeCheckTool(...call),
    toolNames: new ConnectorToolNames({
      now: monotonicClock,
      // Translates the option names to those of the gateway and keeps just the tool names from
      // what it discovers.
      async list(scope, { gatewayRouteId: route, requestTimeoutMs: timeoutMs }, signal) {
        const tools = await needs.connectors.gateway.discover(scope, { route, timeoutMs, signal });
        return tools.map(({ name }) => name);
      },
    }),
    meeting: async (scope, meetingId) => checkedMeeting(needs.meetings, scope, meetingId),
  };
  return { chatPorts: chatPorts(context, needs), scheduler, scripts, runCheck };
}

function checkRunner(
  { cloud: { cloud, projectDirectory }, options }: ApplicationContext,
  needs: AutomationNeeds,
) {
  // The intersection lets a caller add a `meeting` to a due check; without one the field is
  // undefined and the script receives it as such.
  return async (due: DueCheck & { readonly meeting?: CheckedMeeting }, signal: AbortSignal) => {
    const { scope, state, projectId, now, meeting } = due;
    // An automation outside a project has no `projectId` and becomes null here. `project &&` then
    // skips the folder lookup, and `scriptDirectory` decides what a missing folder means.
    const project = projectId === undefined ? null : projectDirectory.get(projectId);
    const directory = await scriptDirectory(
      project && (await needs.projects.projectWorkspaces.folder(project)),
    );
    // `now` and `meeting` stand after `...state` and win over fields of the same name in it. If
    // `directory` is null, the script gets `files: null`. Otherwise its file access is built from
    // the directory, the application's own places and the protected roots of the home folder.
    return runAutomationCheck(
      needs.scriptRunner,
      {
        ...state,
        now,
        meeting,
        // The script hands over just the call; the scope comes from the due check. A script
        // therefore runs under the scope it was scheduled for, even if the session has moved on.
        // The same holds for `decide` and the PDF reader.
        callTool: (...call) => needs.connectors.calls.executeCheckTool(scope, ...call),
        decide: (...question) => needs.decider.ask(scope, ...question),
        // Asks the server which keys are new for this automation and unwraps the `newKeys` field
        // of the answer.
        newKeys: async (...keys) =>
          (
            await cloud.collaboration.previewAutomationCheck(
              scope.organizationId,
              state.automationId,
              ...keys,
            )
          ).newKeys,
        files:
          directory === null
            ? null
            : await unattendedScriptFiles(
                directory,
                [...applicationPlaces(options.userDataPath), ...userProtectedRoots(options.homePath)],
                (...file) => needs.media.pdfText(scope, ...file),
              ),
      },
      signal,
    );
  };
}

function chatPorts(context: ApplicationContext, needs: AutomationNeeds) {
  const { collaboration, organizations, projects } = context.cloud.cloud;
  return {
    // Hands over lookups instead of values, so `automationApprovalFacts` decides which of them to
    // call for a given request. The member, the organization and the signal are already bound in.
    automationApprovalFacts(scope, request, signal) {
      const { accountId, organizationId } = scope;
      const { sessionId } = request;
      const chatProject = chatProjects(context, needs.projects, scope);
      return automationApprovalFacts(
        {
          memberId: accountId,
          // Tests are looked up by session and script together, so a lookup asks for the tests of
          // this chat.
          checkTools: (script) => needs.checkTests.find(sessionId, script),
          integrationCatalog: () => needs.catalog.loadIntegrationCatalog(scope, signal, 'cached'),
          chatProject: async (projectId) => (await chatProject({ sessionId, projectId })).target,
          projectAutomations: (projectId) => projects.listAutomations(projectId, signal),
          // The profile loader takes a list, so one id goes in and the first entry comes out. For
          // an unknown person the list is empty and the name is undefined.
          personName: async (userId) =>
            (await organizations.loadProfiles(organizationId, [userId], signal))[0]?.displayName,
          runnerMode: (runners) =>
            collaboration.automationRunnerApprovalMode(organizationId, runners, signal),
        },
        request,
      );
    },
  } satisfies Partial<ChatCapabilityPorts>;
}
