// What the template guide and the workflow advisor both teach. The limits are those that the tools enforce.
import {
  WORKFLOW_ROUTE_BACK_DEFAULT_LIMIT,
  WORKFLOW_ROUTE_BACK_MAX_LIMIT,
  WORKFLOW_STATE_DECISION_LIMIT,
  WORKFLOW_SWITCH_OUTPUT_LIMIT,
} from '../../contracts/boards/elements.ts';

/**
 * Only the limits for switch outputs, routes back and decisions per column are filled in from the
 * constants. The other numbers, such as 3 card fields, 100 log lines, 50 extra attempts, four
 * follow-up choices and 15 minutes between runs, are plain text and must be changed here by hand
 * when the rule behind them changes. As an example of the route rule, a route limited to 2 sends a
 * card back twice; choosing it a third time fails the task and leaves the card where it is, until
 * a manual move resets the counts.
 */
export const HOW_WORK_RUNS = `# How Ostrel runs work

Projects. Work belongs to a project, with its members, shared folder and chats; Private is one person's own project. Tasks and workflows read and write the project's folder, so work that others need belongs in a shared project that they are in.

Tasks. A task is done by a person, an agent, or an agent with review (a person reviews, approves and may rate). Each agent task starts a fresh agent that knows only its saved instructions, the card's fields, the files that earlier tasks saved and the workflow's memory. Tasks have due dates (business or calendar days from launch) and priorities. Agent tasks may have a start delay, and wake-ups: they may pause and check back a set number of times. A failed task is never re-run automatically. A task template is a reusable single task.

Workflows. A workflow template is a reusable process; each launched workflow moves one item as a card across a board. Columns are the board's statuses. A card shows its title and up to 3 card fields; fields hold the values that later tasks need, and a list field may be a short log of at most 100 lines. Tasks flow downwards from a column's start: tasks from the same point run at the same time, and a task with several incoming connections waits for all of them. Entering a column starts its first tasks; only a "move to" point or the end point moves or finishes a card. Every path must end in a move or the end, parallel paths must reach the same destination, only a decision's alternative paths may diverge, and a column has no loops.

Decisions. A decision task picks one of up to ${WORKFLOW_SWITCH_OUTPUT_LIMIT} named paths. An agent task picks its own; the person of an agent-with-review task confirms the choice but cannot change it; a person's task picks on completion. So prepare a person's judgment with an agent's briefing, followed by the person's decision task. A route back sends the card to an earlier column, whose tasks all run again: at most 1 to ${WORKFLOW_ROUTE_BACK_MAX_LIMIT} times per route, ${WORKFLOW_ROUTE_BACK_DEFAULT_LIMIT} by default. After that the choosing task fails and the card stays; a manual move resets the counts. A retry task (agent tasks only) may ask to run again later, with 1 to 50 extra attempts, after which its Timeout path runs. It finishes on its Normal path or, as a follow-up conversation, offers up to four named choices that the agent picks from; the agent never counts attempts or picks Timeout. A column holds at most ${WORKFLOW_STATE_DECISION_LIMIT} decision or retry tasks; more, or more than ${WORKFLOW_SWITCH_OUTPUT_LIMIT} choices, need an extra column.

Templates and runs. Tasks are fixed when the template is saved. Owners and reviewers are chosen at launch; roles named in instructions assign nobody. Manual card moves are the exception. Editing a template changes only future workflows, and editing a running workflow leaves its template alone.

Automations. An automation launches a task or workflow template daily, on weekdays, weekly, monthly or on a custom schedule, at most every 15 minutes, in a time zone fixed at creation. It runs on its owner's computer with the owner's connections, only while the app runs there, and each run creates a new task or workflow. Agents can automate task templates only: to start a workflow on a schedule, automate an agent task that launches it. When the source decides how many items need work, an agent "manager" task finds them and launches one workflow per item.

Agents in tasks may use the organization's connectors, read and write files, run scripts, ask the user, comment on tasks, and save facts to the workflow's memory, which every card of the template reads.`;

/**
 * This builds on terms that HOW_WORK_RUNS explains, such as card fields, agent-with-review and the
 * manager task, so the template guide places it after that section. Its numbers, 2 to 5 columns
 * and about 10 steps, are advice and not limits, which is why they are worded loosely and come
 * from no constant. The rule against splitting without a saved result follows from how agent tasks
 * start: a fresh agent knows only saved instructions, fields, files and memory, so whatever the
 * earlier task did not save is lost to the next one.
 */
export const GOOD_DESIGN = `# What a good design looks like

- Few columns, usually 2 to 5, named in the user's own words for where the item stands. Add one only where the item starts waiting for another person or an outside answer, where a manager wants to count items, or after a step that cannot be undone.
- Small, bounded tasks: one goal, one source, one saved output, and a condition that shows it is finished. Split a task that mixes several sources, heavy reading and acting, collecting and deciding, a person's part, waiting, separate retries, or more than about 10 steps. Never split without a saved result.
- Independent sources are read by parallel tasks and merged by one.
- Long material is read once, into notes for later tasks.
- A separate check stands between extracting and producing.
- Anything irreversible (sending, publishing, paying) has its own task, after approval.
- Agent-with-review is preferred over person-only tasks. A review that the user asked for is never removed.
- Values and identifiers for later steps are kept in card fields or fixed files, with one folder per process and one subfolder per card.
- Fixed rules (deduplication, matching, totals, date arithmetic, rule-based sorting) are done by tested scripts.
- Agent instructions stand alone: the goal, file locations, connectors to load first, what to read, numbered steps, where to save, what to leave for later, when it is done, known cases, and asking the user instead of guessing, with the answer saved to the workflow's memory.
- One card per item, launched per item by a manager task.
- A small corrections column routes back to review.
- A last agent-with-review step proposes improvements without changing anything.
- How items arrive and when checks may run is settled apart from how often.
- A manager task identifies each item stably, records hand-offs durably, recovers uncertain launches before new ones, avoids overlapping runs and keeps a backlog across downtime. An e-mail marked read is not one that was processed, and a check that finds nothing launches nothing.
- A connector in the list is no proof of access to the real source.`;
