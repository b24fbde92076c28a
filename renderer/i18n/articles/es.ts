/*
 * Holds the Spanish help articles under the same topics as the English ones, each with a title and
 * a text. The texts are template literals without a dollar sign before the braces, so
 * {tasks.title} stays in the string as written and nothing is filled in when the module loads.
 * Line breaks are kept too: blank lines part the paragraphs, and lines that open with a hyphen or
 * a number form the lists. Indenting these lines to match the code would put the spaces into the
 * text. The articles test reads the finished strings and checks their keys against the English
 * articles.
 */
import type { Articles } from './index.ts';

/**
 * A sentence may be recast freely as long as its article keeps the same set of keys. In tasks the
 * text names tasks.title, tasks.newTask, tasks.doneBy, tasks.instructions and shell.pending;
 * sorted, that is shell.pending, tasks.doneBy, tasks.instructions, tasks.newTask, tasks.title, as
 * in English. Naming one of them a second time would add a sixth entry and break the match. Some
 * words agree with a label: "La {library.title}" and "{projects.settings.memory} activada" need
 * feminine ones. The kinds in library are followed by a colon and a plural verb, "describen" or
 * "enseñan". Readers are addressed as "tú", unlike the formal German.
 */
export const articles: Articles = {
  start: {
    title: 'Cómo orientarte',
    text: `En Ostrel planificas el trabajo con tu equipo y encargas partes a agentes. La navegación tiene tres grupos: lo tuyo, el proyecto actual y tu organización.

- {shell.home} muestra las reuniones de hoy y lo que vence.
- {shell.pending} reúne lo que te espera: preguntas, aprobaciones, revisiones y fallos. El número amarillo indica cuántas cosas hay.
- {shell.settings} y {shell.signOut} están en el menú de tu nombre.

Al cerrar la ventana, Ostrel sigue en marcha y los agentes siguen trabajando. Si se corta la conexión, ves lo último que se guardó.`,
  },
  chats: {
    title: 'Hablar con un agente',
    text: `Un chat sirve para el trabajo que quieres seguir mientras se hace.

1. Abre {chats.title} y elige {chats.newChat}.
2. Di qué necesitas y cómo es un buen resultado.
3. Adjunta archivos, escribe @ para mencionar uno de la carpeta del chat o / para elegir una habilidad.

Puedes escribir mientras el agente trabaja: tu mensaje espera en la cola. {chats.composer.stop} termina la respuesta. Los chats se quedan en este ordenador y tu equipo no los ve. Solo en el chat de una tarea, las respuestas del agente se guardan también como comentarios de la tarea.`,
  },
  tasks: {
    title: 'Tareas para personas y agentes',
    text: `Una tarea es un trabajo con una persona responsable. A diferencia de un chat, muestra a quienes trabajan contigo cómo va.

1. Abre {tasks.title} y elige {tasks.newTask}.
2. En {tasks.doneBy}, indica si la haces tú o un agente.
3. Da al agente {tasks.instructions} como se las darías a alguien nuevo en el equipo.

Un agente trabaja en el ordenador de la persona responsable mientras Ostrel está en marcha allí. Si tiene una pregunta o su resultado necesita revisión, la tarea aparece en {shell.pending}.`,
  },
  projects: {
    title: 'Proyectos, roles y memoria',
    text: `Un proyecto reúne las tareas, los flujos de trabajo y los archivos que van juntos. Tu proyecto privado es solo tuyo. En uno compartido, cada persona tiene un rol, que ves en {people.title}:

- {people.roles.manager}: lo cambia todo, también las personas y los ajustes.
- {people.roles.editor}: cambia todas las tareas y las asigna.
- {people.roles.collaborator}: añade tareas y trabaja en las suyas.
- {people.roles.viewer}: mira y no cambia nada.

Con {projects.settings.memory} activada en {projects.settings.title}, los agentes recuerdan lo que aprenden en el proyecto. Al desactivarla se elimina lo aprendido.`,
  },
  workflows: {
    title: 'Flujos de trabajo, Mapa y Seguimiento',
    text: `Un flujo de trabajo es un proceso que se repite, como dar de alta a un proveedor. Cada proveedor es un elemento que pasa por sus fases, y cada fase tiene sus tareas.

- {navigation.map} muestra todos los flujos del proyecto, con el número de elementos de cada fase.
- {navigation.monitor} muestra un flujo como tablero. Abre una tarjeta para ver sus tareas o usa {boards.moveTo} en su menú.
- {workflows.title} enumera lo que está en marcha y cómo va.

La línea del borde inferior abre un chat sobre lo que ves. Cada elemento tiene también su chat: ábrelo y elige {chats.area.item}.`,
  },
  automations: {
    title: 'Automatizaciones',
    text: `Una automatización inicia una plantilla por sí sola, por ejemplo un informe cada lunes a las nueve.

1. Abre {projects.part.automations} y elige {automations.new}.
2. Rellena {automations.template} y {automations.schedule}.

Se ejecuta en el ordenador de un miembro, así que Ostrel debe estar en marcha allí. Si alguien configura una para tu ordenador, se te pregunta antes y ves qué lee y qué puede cambiar. Si una no pudo empezar, aparece encima de la lista con el motivo.`,
  },
  library: {
    title: 'Plantillas y habilidades',
    text: `La {library.title} guarda lo que quieres volver a usar.

- {library.kinds.task_template}: describen un trabajo.
- {library.kinds.workflow_template}: describen un proceso de varias tareas.
- {library.kinds.skill}: enseñan a los agentes cómo se hace algo aquí, como redactar una oferta.

Una plantilla dice qué hay que hacer; una habilidad dice cómo. Elige {library.share} para ofrecer algo tuyo a otra persona. Para cambiar algo ajeno, elige antes {library.fork}.`,
  },
  connectors: {
    title: 'Conectores, correo y calendario',
    text: `Un conector permite a los agentes trabajar con otro sistema de tu organización. Un administrador decide cuáles puedes usar.

1. Abre {shell.settings} y luego {connectors.title}.
2. Elige {connectors.connect} e inicia sesión.

Con el buzón y el calendario conectados, los encuentras en {navigation.email} y {navigation.calendar}. No escribas nunca una contraseña en un chat: si un conector la necesita, Ostrel la pide en un diálogo propio.`,
  },
  safety: {
    title: 'Qué pueden hacer los agentes',
    text: `Un agente nunca tiene más permisos que tú. Tu organización decide qué puede hacer solo, qué debe preguntar y qué no puede hacer nunca.

Cuando pregunta, una tarjeta encima del cuadro de mensaje muestra exactamente qué pasaría. Léela antes de responder: permitirlo una vez vale solo para esa acción.

Puedes retirar los permisos duraderos en {shell.settings}, en {chats.settings.permissions}. Los agentes pueden equivocarse: comprueba lo importante antes de compartirlo.`,
  },
};
