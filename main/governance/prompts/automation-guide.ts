/**
 * Supplies the name and the full text of a skill that teaches an agent to set up, check and repair
 * automations. The text has no substitutions, so the agent gets it exactly as it stands here. Its
 * steps build on each other: the template has to exist before the automation, and an automation
 * that will get a check stays at active=false until the tested script is saved together with
 * active=true. Tool, field and mode names such as automations.update, who_runs and per_item are
 * plain words inside the string, so the compiler will not notice when one of them is renamed
 * elsewhere; change them here by hand.
 */
export const AUTOMATIONS_SKILL_NAME = 'ostrel-automations';

/** In the system prompt of a chat that has loaded the automation tools. */
export const AUTOMATIONS_SKILL_BODY = `# Automations

An automation starts a task template on a schedule, or after each recorded meeting. It runs from one person's computer while Ostrel is open there. Runs that were missed are not made up; only the latest one starts.

## Set one up
1. Search first, so that you do not make a second automation for the same work.
2. Find or create the task template (toolset:ostrel.templates). Every run starts a fresh agent that knows only the template's instructions, so they must stand alone. To start a workflow, automate an agent task that launches it.
3. Create it with automations.create. Ask for the days, time and time zone if the user did not say. Saving does not start a run. If it will get a check, create it with active=false, or it starts a task each time until then.

## Add a check when there is not always work
A check is a script that runs before any task and decides whether there is work. It costs almost nothing, where an agent that finds nothing to do costs a whole run.
1. Load the connectors that it reads, and look at one real answer of each tool before you write it.
2. Read from input.cursor, or input.lookbackDays back from input.now. Drop the keys that seen() returns. Return { items: [{ key, at, data }], processed, cursor }.
3. key is the object's own id and at its own date. Keep data small: an id and a title that the task can look up.
4. Test it with execute_code and check_test, naming the automation. Mend every warning.
5. Save exactly the tested script with automations.update, together with active=true. Mode per_item starts a task for each new item, batch one task for all of them. on_failure skip is right unless a missed run does harm.
Items dated before start_from never start work. Tell the user how many tasks the first run will start before you choose an earlier date.

## Who runs it
A new automation runs on the user's computer, with their connectors. In a shared project a Manager can hand it to a colleague or to each member with who_runs, in an update of its own. A colleague is asked to approve it, and again when somebody else changes its template or check; until then it does not run. Say so.

## When something is wrong
automations.runs shows each run with its outcome, the check's error and the tasks that it started. Read it before you change anything. Pause with active=false.`;
