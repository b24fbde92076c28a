/*
 * Supplies the English wording for every achievement key, as one constant object with a small
 * helper that builds its entries. The key type comes from keys.ts and is imported as a type only,
 * so this module loads nothing from there at run time. The compiler ties the two together:
 * AchievementCatalogue demands an entry for each key, and texts demands five strings for each
 * entry. Nothing here decides what is earned; the instructions merely describe rules that are
 * enforced in code elsewhere, so wording and rule have to be kept in step by hand.
 */
import type { AchievementKey } from './keys.ts';

/**
 * All five texts are required, so an entry cannot leave one out and code that shows them needs no
 * fallback for a known key. The type says nothing about length or content; an empty string would
 * compile.
 */
export interface AchievementTexts {
  /**
   * A short name without a closing full stop, unlike the sentences in the other fields. It is not
   * an identifier: code should look achievements up by key, so a title can be reworded freely.
   */
  readonly title: string;
  /** What earns it. */
  readonly instruction: string;
  /** Why it is worth knowing. */
  readonly concept: string;
  /**
   * Written for the moment after the unlock, so it speaks of something that has already happened,
   * where instruction asks for it: “Create a task.” becomes “Your first task is on the list.”
   */
  readonly congratulations: string;
  /**
   * One concrete way to earn the achievement. Where an agent is involved it is often a request to
   * type, introduced by “Ask:” and set in quotation marks; otherwise it is a step to take in the
   * app.
   */
  readonly example: string;
}
/**
 * Record over the key union makes the catalogue complete in both directions: a key added in
 * keys.ts fails to compile here until it has texts, and an entry for a key that does not exist is
 * rejected as well. The guarantee covers known keys only. An unlock received from a newer
 * catalogue is a plain string, and looking it up here would give undefined, so such a key has to
 * be tested first.
 */
export type AchievementCatalogue = Readonly<Record<AchievementKey, AchievementTexts>>;

/**
 * Takes the five strings by position, in the order title, instruction, concept, congratulations,
 * example. The tuple type makes a missing or sixth argument a compile error, but all five are
 * strings, so two swapped arguments go unnoticed and would show up only on screen. In the first
 * entry “Done” becomes the title, “Complete a task.” the instruction, and “Open a task of yours
 * and mark it as done.” the example.
 */
export function texts(
  ...[title, instruction, concept, congratulations, example]: [string, string, string, string, string]
): AchievementTexts {
  // Gives the positions their names, so readers of the catalogue use fields and never depend on
  // the argument order.
  return { title, instruction, concept, congratulations, example };
}

/**
 * Some instructions spell out numbers that the code holds in PROGRESS_TARGETS: three tools for
 * tool_chain, two connectors for cross_connector_run, ten and fifty tasks, five workflows, ten
 * answers. Changing a target there does not change the sentence here. “In answer to one message”
 * matters too, because those facts are gathered for a single run and do not add up across runs.
 * The entries follow the order of ACHIEVEMENT_PREREQUISITES for easy comparison, but moving one
 * here has no effect on selection. Quotation marks and apostrophes inside the texts are
 * typographic, so they do not end the single-quoted strings.
 */
export const ACHIEVEMENT_TEXTS: AchievementCatalogue = {
  first_task_complete: texts(
    'Done',
    'Complete a task.',
    'A completed task tells everyone that its result can be relied on.',
    'Your first task is done.',
    'Open a task of yours and mark it as done.',
  ),
  task_created: texts(
    'On the list',
    'Create a task.',
    'A task gives work an owner and a place.',
    'Your first task is on the list.',
    'Create “Prepare the weekly report”.',
  ),
  task_documented: texts(
    'For the record',
    'Comment on a task.',
    'Comments keep decisions with the work they concern.',
    'The task now has its story.',
    'Note on a task what was agreed.',
  ),
  workflow_created: texts(
    'In motion',
    'Start a workflow.',
    'A workflow carries work from task to task.',
    'Your first workflow is running.',
    'Start a workflow from a template.',
  ),
  first_run: texts(
    'First answer',
    'Get an answer from an agent.',
    'An agent takes a request in your own words.',
    'You had your first answer.',
    'Ask: “What can you help me with?”',
  ),
  first_tool: texts(
    'Hands on',
    'Have an agent use a tool.',
    'With tools an agent acts instead of only answering.',
    'Your agent used its first tool.',
    'Ask: “Which tasks are due this week?”',
  ),
  first_permission: texts(
    'Your call',
    'Answer an agent’s request for approval.',
    'What matters waits for your word.',
    'You made your first decision.',
    'Ask for a command, then allow or refuse it.',
  ),
  first_file_read: texts(
    'Close reading',
    'Have an agent read a file.',
    'Agents work from your own files.',
    'Your agent read its first file.',
    'Ask: “Summarize notes.md.”',
  ),
  first_file_write: texts(
    'In writing',
    'Have an agent write or change a file.',
    'Results become files that you keep.',
    'Your agent wrote its first file.',
    'Ask: “Save that as summary.md.”',
  ),
  first_shell_command: texts(
    'At the prompt',
    'Have an agent run a command.',
    'Commands put this computer’s programs to work.',
    'Your agent ran its first command.',
    'Ask: “Count the files in this folder.”',
  ),
  first_web_search: texts(
    'Look it up',
    'Have an agent search the web.',
    'A search brings in what is new, with its sources.',
    'Your agent searched the web.',
    'Ask: “Find recent news about our market.”',
  ),
  first_upload_used: texts(
    'See attached',
    'Send a message with a file.',
    'An attachment shows what you mean.',
    'Your agent got its first attachment.',
    'Attach a document and ask about it.',
  ),
  first_model_change: texts(
    'Second opinion',
    'Go on in a chat with another model.',
    'Models differ in speed and depth.',
    'You tried another model.',
    'Choose another model and ask again.',
  ),
  workspace_ready: texts(
    'A place to work',
    'Create a project or add a folder.',
    'A project keeps people, files and work together.',
    'Your work has a place.',
    'Create a project for your next launch.',
  ),
  task_planned: texts(
    'On schedule',
    'Give a task a due date.',
    'A date decides what comes first.',
    'The task has its day.',
    'Make a task due on Friday.',
  ),
  task_delegated: texts(
    'Handed over',
    'Assign a task to someone else.',
    'Work moves with everything that belongs to it.',
    'You handed over a task.',
    'Make a colleague the owner of a task.',
  ),
  reusable_by_design: texts(
    'Head start',
    'Use a task template.',
    'A template starts you where others left off.',
    'You started from a template.',
    'Create a task from a template.',
  ),
  workflow_teammate: texts(
    'Better together',
    'Add someone to a workflow.',
    'Members follow a workflow and take part in it.',
    'Your workflow has company.',
    'Add a colleague to a running workflow.',
  ),
  first_connector: texts(
    'Connected',
    'Have an agent use a connector.',
    'Connectors reach the systems you work in.',
    'Your agent reached another system.',
    'Ask: “What is on my calendar today?”',
  ),
  first_skill: texts(
    'Know-how',
    'Have an agent use a skill.',
    'A skill teaches an agent your way of working.',
    'Your agent used its first skill.',
    'Choose a skill before you send a message.',
  ),
  tool_chain: texts(
    'Chain reaction',
    'Have an agent use three different tools in answer to one message.',
    'Larger jobs take several steps.',
    'Three tools, one request.',
    'Ask to find a file, read it and write a summary.',
  ),
  task_agent_prepared: texts(
    'Well equipped',
    'Give a task’s agent a skill or a connector.',
    'An agent that works alone needs the right means.',
    'The task’s agent is equipped.',
    'Choose a skill in a task’s agent settings.',
  ),
  task_template_created: texts(
    'Once and for all',
    'Save a task template.',
    'What recurs is described only once.',
    'Your first template is saved.',
    'Make a template of your weekly report.',
  ),
  human_in_loop: texts(
    'Second look',
    'Review a task.',
    'A review says how good a result is.',
    'You gave your first review.',
    'Rate a task that waits for your review.',
  ),
  flow_architect: texts(
    'Blueprint',
    'Save a workflow template.',
    'A workflow template describes a whole process.',
    'Your first process is drawn.',
    'Draw how a new colleague gets started.',
  ),
  workflow_dependency: texts(
    'First things first',
    'Connect two tasks of a workflow template.',
    'A connection lets one task wait for another.',
    'Your tasks have an order.',
    'Let “Review” follow “Draft”.',
  ),
  template_customized: texts(
    'Made to measure',
    'Change a template and save it.',
    'Templates get better with use.',
    'You improved a template.',
    'Add what was missing last time.',
  ),
  skill_builder: texts(
    'Teacher',
    'Publish a skill.',
    'A published skill can be used again and again.',
    'Your first skill is published.',
    'Ask an agent to make a skill of your checklist.',
  ),
  workflow_launched: texts(
    'Lift-off',
    'Start another workflow from a template.',
    'One template serves many workflows.',
    'Your workflow has launched.',
    'Start the same template for a second customer.',
  ),
  library_shared: texts(
    'Pass it on',
    'Share something from the Library.',
    'What works for you may help others.',
    'You shared what you made.',
    'Share a template with a colleague.',
  ),
  file_transformation: texts(
    'Reshaped',
    'Have an agent read a file and write another in answer to one message.',
    'Agents turn what you have into what you need.',
    'One file became another.',
    'Ask: “Turn notes.md into an agenda.”',
  ),
  research_report: texts(
    'Findings',
    'Have an agent search the web and write a file in answer to one message.',
    'Research lasts when it is written down.',
    'Your research is on file.',
    'Ask for a saved comparison of three suppliers.',
  ),
  task_finisher: texts(
    'Finisher',
    'Complete ten tasks.',
    'Small steps add up.',
    'Ten tasks are done.',
    'Finish what is due this week.',
  ),
  workflow_operator: texts(
    'Operator',
    'Start five workflows.',
    'A process proves itself by repetition.',
    'Five workflows have started.',
    'Use a template for each new order.',
  ),
  workflow_parallel: texts(
    'Side by side',
    'Let one task of a template lead to two.',
    'Independent tasks need not wait for each other.',
    'Your tasks run side by side.',
    'Start text and design after the brief.',
  ),
  workflow_join: texts(
    'All together',
    'Let one task of a template wait for two.',
    'A join waits until everything is there.',
    'Your branches meet again.',
    'Publish once text and design are done.',
  ),
  skill_connector_run: texts(
    'Method and means',
    'Have an agent use a skill and a connector in answer to one message.',
    'A skill says how, a connector says where.',
    'Skill and connector worked together.',
    'Have your report skill use live figures.',
  ),
  cross_connector_run: texts(
    'Bridge builder',
    'Have an agent use two connectors in answer to one message.',
    'Agents carry work between systems.',
    'Two systems, one request.',
    'Ask to match your mail with your customer list.',
  ),
  runs_practitioner: texts(
    'Regular',
    'Get ten answers from agents.',
    'Practice shows what is worth handing over.',
    'Ten requests are answered.',
    'Hand over one small job a day.',
  ),
  task_champion: texts(
    'Champion',
    'Complete fifty tasks.',
    'Steady work gets far.',
    'Fifty tasks are done.',
    'Keep finishing what you start.',
  ),
  template_system: texts(
    'System',
    'Save a template of five or more connected tasks.',
    'A whole process fits into one template.',
    'You built a system.',
    'Draw an order from request to invoice.',
  ),
  full_agent_stack: texts(
    'Everything at once',
    'Have an agent use a skill and a connector, read a file and write another in answer to one message.',
    'Together these make a whole job.',
    'Your agent did a whole job.',
    'Have a skill update a report with live figures.',
  ),
};
