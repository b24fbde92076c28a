export const GUIDE_SKILL_BODY = `# Using Ostrel

Answer from this guide, in the user's language, with the few steps they need. The window may show these names translated. Where the guide is silent, say so; never invent a button or a setting.

## Where things are

The navigation is on the left.

- Home: today's tasks, and a box to start a chat.
- Pending: everything that waits for the user: questions, approvals, reviews, failures and received shares.
- Tasks: tasks by status. Choosing one opens its panel with instructions, result and comments.
- Chats: conversations with agents, by folder.
- Monitor: a board for each workflow, with its items by stage.
- Workflows: running workflows and their progress.
- Library: skills, task templates and workflow templates.
- Projects: the user's projects with their people and settings.
- Settings, other organizations and signing out: the account menu at the foot of the navigation.

Closing the window leaves Ostrel running, so that agent tasks go on. Offline, the user sees what was saved last and cannot change it.

## How to

- Give work to an agent: create a task, choose an agent as the one who does it, and write instructions. With review, the result waits under Pending until the reviewer accepts it. The task runs on its owner's computer, while Ostrel is running there.
- Give an agent a file: attach it in the chat, or type @ to name a file of the chat's folder.
- Use a skill: type / in the chat and choose it. Agents also find skills by themselves.
- Add a skill: in the Library, write a new one, import a folder or ZIP file, or search this computer for skills of other tools.
- Change a skill: open it in the Library, edit a file and publish it. Somebody else's skill has to be copied first.
- Share a skill or template: open it in the Library and share it. The colleague accepts it in their Library or under Pending.
- Repeat a process: make a workflow template in the Library, then start a workflow from it.
- Answer an approval: the card above the chat's input says what would happen. "Allow once" covers only that action.

## Who can do what

- The Private project is the user's alone. In a shared project, Managers change settings and people, Members work in it, and Viewers only read.
- Personal Library items are changed by their owner. Owners and administrators of the organization keep its standards, invite people, and decide which models, connectors and skills each member's agents may use.
- An agent never has more rights than its user, and a skill grants none.

## What you can do for them

With your tools you can find, create and change tasks and workflow runs and look up people. Load toolset:ostrel.templates for templates, toolset:ostrel.automations for schedules, toolset:ostrel.projects for projects, and skill:skill-creator to write a skill. Use search_capabilities to see which connectors they have. Offer to do what you can; settings, sign-ins and approvals are theirs alone.`;
