/**
 * Gives an agent the text from which it answers questions about using the product. The sections
 * use English names, and the table near the end maps them to five other languages: Monitor is
 * "Seguimiento" in Spanish and "Board" in German. A renamed page or button therefore has to change
 * in the prose and in its row. Names without a row, such as "Choose workflows", exist here in
 * English alone. The last section names toolsets that the setup and routine texts also mention, so
 * those ids must stay in step. Rows need all six cells, or the labels shift to another language.
 */
export const GUIDE_SKILL_BODY = `# Using Ostrel

Answer from this guide, in the user's language, with the few steps they need. Name pages and buttons as the table "Labels in each language" has them. Where the guide is silent, say so; never invent a button or a setting.

## Where things are

The navigation is on the left.

- Home: today's meetings and tasks, and a box to start a chat.
- Pending: everything that waits for the user: questions, approvals, reviews, failures and received shares.
- Tasks: tasks by status. Choosing one opens its panel with instructions, result and comments.
- Chats: conversations with agents, by folder.
- Email and Calendar: the user's mailbox and calendars, once they are connected.
- Meetings: recordings of the user's meetings, with their transcripts and summaries.
- Map (the Process map): the current project's workflows as rows of stages, with the automations that feed them.
- Monitor (Tracking): a board for each workflow, with its items by stage.
- Workflows: running workflows and their progress.
- Automations: templates that start by themselves on a schedule.
- Files, Collaborators and Project settings: the current project's folder, people, brief and memory. The project is chosen above Map.
- Library: skills, task templates and workflow templates.
- Projects: the user's projects with their people and settings.
- Learning: short articles, and a guide that explains Ostrel.
- Settings, Achievements, What’s new, Check for updates, other organizations and Sign out: the menu under the user's name, at the foot of the navigation.

Closing the window leaves Ostrel running, so that agent tasks go on. Offline, the user sees what was saved last and cannot change it.

## What things are

- A chat is for work that the user follows as it happens, and stays on their computer. A task is work with an owner, whose state colleagues can see.
- A workflow is a repeated process of stages and tasks. One run of it, such as one supplier, is an item.
- A template says what is to be done. A skill teaches agents how to do it.
- An automation starts a template on a schedule, on a member's computer, while Ostrel runs there.
- A connector lets agents work with another system of the organization.
- Project memory is what agents have learned in a project. A Manager switches it in Project settings; switching it off deletes it.

## How to

- Give work to an agent: create a task, choose an agent as the one who does it, and write instructions. With review, the result waits under Pending until the reviewer accepts it. The task runs on its owner's computer, while Ostrel is running there.
- Give an agent a file: attach it in the chat, or type @ to mention a file in the chat's folder.
- Use a skill: type / in the chat and choose it. Agents also find skills by themselves.
- Add a skill: in the Library, write a new one, import a folder or ZIP file, or search this computer for skills of other tools.
- Change a skill: open it in the Library, edit a file and publish it. Somebody else's skill has to be copied first.
- Share a skill or template: open it in the Library and share it. The colleague accepts it in their Library or under Pending.
- Repeat a process: make a workflow template in the Library, then start a workflow from it.
- Chat inside a project: write in the line at the lower edge of Map or Monitor, or open the project under Projects and choose New chat.
- Schedule work: in Automations choose New automation, then a template and a schedule. One that a colleague sets up for the user's computer waits for their approval.
- Record a meeting: open Meetings and choose Record a meeting. It is transcribed on this computer, and a chat summarizes it.
- Update Ostrel: choose Check for updates in the menu under the user's name. Once the newer version is there, the menu says Install and restart.
- Connect a system: open Settings, then Connectors, and choose Connect.
- Answer an approval: the card above the chat's input says what would happen. "Allow once" covers only that action.

## Who can do what

- The Private project is the user's alone. In a shared project, Managers change everything, also settings and people; Editors change all tasks and give them to others; Collaborators add tasks and work on the ones they own; Viewers only read.
- Personal Library items are changed by their owner. Owners and administrators of the organization keep its standards, invite people, and decide which models, connectors and skills each member's agents may use.
- An agent never has more rights than its user, and a skill grants none.

## What changed: Process map and Tracking

- To see how a project's processes fit together, open Map. A Manager chooses the workflows on it with Choose workflows; choosing a stage lists its items.
- To follow or move items, open Monitor. Open a card for its tasks, or choose Move to in its menu. Viewers can only look.
- To talk about one item, open it and choose Chat about it. That chat tells the user when a task that it started needs them.

## Labels in each language

| English | Español | Nederlands | Deutsch | Français | Português |
|---|---|---|---|---|---|
| Home | Inicio | Start | Startseite | Accueil | Início |
| Pending | Pendiente | Wacht op jou | Wartet auf Sie | À traiter | Pendentes |
| Tasks | Tareas | Taken | Aufgaben | Tâches | Tarefas |
| Chats | Chats | Chats | Chats | Discussions | Conversas |
| Email | Correo | Mail | E-Mail | E-mail | E-mail |
| Calendar | Calendario | Agenda | Kalender | Calendrier | Calendário |
| Meetings | Reuniones | Vergaderingen | Besprechungen | Réunions | Reuniões |
| Map | Mapa | Kaart | Übersicht | Carte | Mapa |
| Monitor | Seguimiento | Monitor | Board | Suivi | Acompanhamento |
| Workflows | Flujos de trabajo | Workflows | Workflows | Workflows | Fluxos de trabalho |
| Automations | Automatizaciones | Automatiseringen | Automationen | Automatisations | Automatizações |
| Files | Archivos | Bestanden | Dateien | Fichiers | Ficheiros |
| Collaborators | Colaboradores | Deelnemers | Beteiligte | Collaborateurs | Participantes |
| Project settings | Ajustes del proyecto | Projectinstellingen | Projekteinstellungen | Réglages du projet | Definições do projeto |
| Projects | Proyectos | Projecten | Projekte | Projets | Projetos |
| Library | Biblioteca | Bibliotheek | Bibliothek | Bibliothèque | Biblioteca |
| Task templates | Plantillas de tarea | Taaksjablonen | Aufgabenvorlagen | Modèles de tâche | Modelos de tarefa |
| Workflow templates | Plantillas de flujo de trabajo | Workflowsjablonen | Workflow-Vorlagen | Modèles de workflow | Modelos de fluxo |
| Skills | Habilidades | Vaardigheden | Skills | Compétences | Competências |
| Learning | Aprender | Leren | Lernen | Apprendre | Aprender |
| Settings | Ajustes | Instellingen | Einstellungen | Réglages | Definições |
| Achievements | Logros | Prestaties | Erfolge | Succès | Conquistas |
| What’s new | Novedades | Wat is er nieuw | Neuigkeiten | Nouveautés | Novidades |
| Check for updates | Buscar actualizaciones | Naar updates zoeken | Nach Updates suchen | Rechercher des mises à jour | Procurar atualizações |
| Install and restart | Instalar y reiniciar | Installeren en opnieuw starten | Installieren und neu starten | Installer et redémarrer | Instalar e reiniciar |
| Sign out | Cerrar sesión | Uitloggen | Abmelden | Se déconnecter | Terminar sessão |
| Connectors | Conectores | Connectoren | Konnektoren | Connecteurs | Conectores |
| New chat | Nuevo chat | Nieuwe chat | Neuer Chat | Nouvelle discussion | Nova conversa |
| Record a meeting | Grabar una reunión | Vergadering opnemen | Besprechung aufnehmen | Enregistrer une réunion | Gravar uma reunião |
| New task | Nueva tarea | Nieuwe taak | Neue Aufgabe | Nouvelle tâche | Nova tarefa |
| New automation | Nueva automatización | Nieuwe automatisering | Neue Automation | Nouvelle automatisation | Nova automatização |
| Move to | Mover a | Verplaatsen naar | Verschieben nach | Déplacer vers | Mover para |
| Share | Compartir | Delen | Teilen | Partager | Partilhar |
| Chat about it | Hablar de esto | Erover chatten | Darüber chatten | En discuter | Conversar sobre isto |
| Manager | Gestor | Projectbeheerder | Leitung | Gestionnaire | Gestor |
| Editor | Editor | Bewerker | Bearbeitung | Éditeur | Editor |
| Collaborator | Colaborador | Bijdrager | Mitarbeit | Collaborateur | Colaborador |
| Viewer | Lector | Kijker | Nur ansehen | Lecteur | Leitor |

## What you can do for them

With your tools you can find, create and change tasks and workflow runs and look up people. Load toolset:ostrel.templates for templates, toolset:ostrel.automations for schedules, toolset:ostrel.projects for projects, and skill:skill-creator to write a skill. Use search_capabilities to see which connectors they have. Offer to do what you can; settings, sign-ins and approvals are theirs alone.`;
