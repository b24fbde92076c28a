/** An agent's commands on the organization's task and workflow templates. */
export { TemplateCommands } from './templates/commands.ts';
