/*
 * Turns the requests of the product tools into backend calls, adding the organization and, where
 * it matters, the project of the calling chat. Plain reads go through `read`, and some replies are
 * also checked to be about the item asked for. A board write takes a longer path: its origin and
 * project are set first, and afterwards the local copy is refreshed, whether the write succeeded
 * or may have done so.
 */
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import type {
  AgentBoardRequest,
  CallScope,
  ProductQueries,
  ProductWorkPorts,
} from '../../product-tools/ports.ts';
import { afterWrite, untilLimit } from './after-write.ts';
import { automationsPort } from './automations.ts';
import type { ProductWorkContext } from './context.ts';
import { applicationError, assertReply, possiblyCommitted, read, roleRefusalError } from './failures.ts';
import { withFieldIssues } from './field-issues.ts';
import { TaskCommands } from './task-commands.ts';

/** The backend as the product tools see it: one member, one organization, and the project of the calling chat. */
export function productWorkPorts(context: ProductWorkContext): ProductWorkPorts {
  const { cloud, host, scope } = context;
  const { organizationId } = scope;
  const queries = productQueries(context);
  return {
    queries,
    commands: new TaskCommands(context, queries),
    automations: automationsPort(context),
    // Resolves quietly unless the project has a `readOnly` function; then it waits for the
    // sentence and throws it as a refusal.
    async assertMayChange(call, signal) {
      const { readOnly } = await host.chatProject(call, signal);
      if (readOnly) throw roleRefusalError(await readOnly(signal), 'chat_changes');
    },
    async searchWorkflowRuns(request, signal, call) {
      const { filter } = await host.chatProject(call, signal);
      return read(
        cloud.searchWorkflowRuns(
          organizationId,
          { ...request, ...(filter && { projectId: filter }) },
          signal,
        ),
      );
    },
    // Without a target, as for the Private project, the backend is asked with null.
    projectWorkOwners: async (signal, call) =>
      read(
        cloud.projectWorkOwners(
          organizationId,
          (await host.chatProject(call, signal)).target ?? null,
          signal,
        ),
      ),
    workflowRunHistory: (runId, limit, signal) =>
      read(cloud.workflowRunHistory(organizationId, runId, limit, signal)),
    async workflowBoard(request, key, signal, call) {
      const scoped = await scopeBoardRequest(context, request, call, signal);
      const reply = cloud.workflowBoard(organizationId, scope.accountId, scoped, key, signal);
      // Without a key the request is handled as a read: no refresh, and no handling of a possible
      // commit.
      if (key === null) return read(reply);
      // A known workflow limits the refresh to that one; otherwise no targets are passed.
      const catchUp = (workflowId: string | null | undefined) =>
        host.refreshTasks(workflowId ? { taskIds: [], workflowIds: [workflowId] } : undefined);
      const response = await reply.catch(async (error: unknown) => {
        // The failed write may still have been saved, so a refresh starts. It is not awaited, as
        // the error should not be held up by it.
        if (possiblyCommitted(error)) void catchUp('workflowId' in request ? request.workflowId : null);
        throw await withFieldIssues(context, applicationError(error), request, signal);
      });
      // The write has been answered, so a slow or failing refresh must not turn it into an error.
      // The wait ends after five seconds at most.
      await untilLimit(catchUp(response.context?.workflowId), afterWrite(signal));
      return response;
    },
  };
}

function productQueries({ cloud, host, scope: { organizationId } }: ProductWorkContext): ProductQueries {
  return {
    async loadTask(taskId, signal) {
      const task = await read(cloud.loadTask(organizationId, taskId, signal));
      // Null is a valid answer. Otherwise the reply must be the requested task in this
      // organization; the id is lowered first, so a request for `AB12` accepts `ab12`.
      assertReply(
        task === null || (task.id === taskId.toLowerCase() && task.organizationId === organizationId),
      );
      return task;
    },
    memberName: async (userId, signal) =>
      (await read(cloud.memberNames(organizationId, [userId], signal)))(userId),
    async loadWorkflowAggregate(workflowId, signal) {
      const aggregate = await read(cloud.loadWorkflowAggregate(organizationId, workflowId, signal));
      assertReply(aggregate === null || aggregate.workflow.id === workflowId.toLowerCase());
      return aggregate;
    },
    // Organization and project are placed after the search fields, so the search cannot override
    // them.
    listTasks: async (search, signal, call) =>
      read(
        cloud.listTasks(
          { ...search, organizationId, projectId: (await host.chatProject(call, signal)).filter },
          signal,
        ),
      ),
    listTaskComments: (taskId, after, signal) =>
      read(cloud.listTaskComments(organizationId, taskId, after, signal)),
    taskToolContext: (taskId, signal) => read(cloud.taskToolContext(organizationId, taskId, signal)),
  };
}

/** Origin and project come from this computer, never from an agent. */
async function scopeBoardRequest(
  { host }: ProductWorkContext,
  request: AgentBoardRequest,
  call: CallScope,
  signal: AbortSignal,
): Promise<AgentBoardRequest> {
  if (request.action !== 'launch' && request.action !== 'move') return request;
  const { origin: _origin, ...own } = request;
  // A session id that is not a chat id gives undefined. The request then goes out with no origin
  // at all, as its own was removed above.
  const chatId = ChatIdSchema.safeParse(call.sessionId).data;
  const taskId = chatId && (await host.chatTask(chatId));
  const origin = chatId && { origin: { chatId, ...(taskId && { taskId }) } };
  // A move has only its origin replaced; the project is set for launches alone.
  if (own.action === 'move') return { ...own, ...origin };
  // The project in the request is dropped even if the chat has no target, in which case the launch
  // carries none.
  const { projectId: _projectId, ...launch } = own;
  const { target } = await host.chatProject(call, signal);
  return { ...launch, ...origin, ...(target && { projectId: target }) };
}
