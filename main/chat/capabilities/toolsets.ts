/*
 * Describes the toolsets a chat can load, as fixed data. A search turns the entries offered to the
 * chat into results, and loading answers with an entry's version and tools. An entry here does not
 * offer a toolset by itself, since the call's own toolsets decide that. The order of the entries
 * matters: a search lists them with Object.keys and sorts stably by score, so of two equal matches
 * the earlier one comes first. The templates are the exception, because discovery places them
 * after the built-in skills wherever they stand here.
 */
import {
  AUTOMATIONS_CAPABILITY_VERSION,
  AUTOMATIONS_TOOL_NAMES,
  COMPUTER_CAPABILITY_VERSION,
  COMPUTER_TOOL_NAMES,
  EXCEL_CAPABILITY_VERSION,
  EXCEL_CORE_TOOL_NAMES,
  EXCEL_RUNTIME_TOOL_NAMES,
  PROJECTS_CAPABILITY_VERSION,
  PROJECTS_TOOL_NAMES,
  TEMPLATE_CAPABILITY_VERSION,
  TEMPLATE_RUNTIME_TOOL_NAMES,
  type ProductCapabilityId,
} from '../../contracts/agents/toolsets.ts';
import { COMPUTER_GUIDE, EXCEL_GUIDE } from '../../office/guides.ts';

/**
 * TOOLSETS is a Record over ProductCapabilityId, so a new id does not compile until it has an
 * entry of this shape. Each query word found in the search text adds one point: going by the words
 * listed below, "excel chart" gives ostrel.excel 1 and ostrel.excel-advanced 2, so the advanced
 * entry leads. Matching is by substring, so `sheet` also hits `spreadsheet`, but a plural query
 * needs the plural listed, and `cálculo` and `calculo` are two different words.
 */
interface Toolset {
  readonly displayName: string;
  /**
   * Returned with each search result. For ostrel.excel and ostrel.computer it starts with the
   * description of the imported guide, so rewording that guide's description changes the search
   * result as well.
   */
  readonly description: string;
  /**
   * Reported by both search and loading. The two Excel toolsets share one version, so raising it
   * affects both. The templates and automations versions are also part of catalogueStamp, so
   * raising one of them makes a chat's stored selection be filtered and saved again at its next
   * read.
   */
  readonly version: number;
  /**
   * The names that loading reports. The templates entry passes its list through slice(1), so `[a,
   * b, c]` is reported as `[b, c]`, and which name stands first in that imported list matters.
   */
  readonly tools: readonly string[];
  /** In every language of the product, so that a member's own words find the toolset. */
  readonly searchWords: readonly string[];
}

/** In the order in which a search lists equally good matches. */
export const TOOLSETS: Readonly<Record<ProductCapabilityId, Toolset>> = {
  'ostrel.automations': {
    displayName: 'Ostrel automations',
    description:
      'Run a task or workflow template on a schedule, after meetings, or when a check finds something new. Loads scheduling tools and the automation guide.',
    version: AUTOMATIONS_CAPABILITY_VERSION,
    tools: AUTOMATIONS_TOOL_NAMES,
    searchWords: [
      'ostrel-automations run a task or workflow template on a schedule, after meetings, or when a check finds something new',
      'automation automations recurring recurrence schedule invoice email dynamic entities',
      'automatización automatizaciones recurrente programación facturas correo',
    ],
  },
  'ostrel.projects': {
    displayName: 'Ostrel projects',
    description:
      "Create projects and add people to them, with the user's confirmation each time. Loads the project tools.",
    version: PROJECTS_CAPABILITY_VERSION,
    tools: PROJECTS_TOOL_NAMES,
    // No verb that the templates have too, such as "create": this entry would outrank them on it.
    searchWords: [
      'ostrel project projects member members people person invite colleague',
      'proyecto proyectos miembro miembros personas invitar compañero',
      'projet projets membre membres personnes inviter collègue',
      'projekt projekte mitglied mitglieder personen einladen kollege',
      'project projecten lid leden personen uitnodigen collega',
      'projeto projetos membro membros pessoas convidar colega',
    ],
  },
  'ostrel.excel': {
    displayName: 'Excel',
    description: `${EXCEL_GUIDE.description} Loads the Excel tools and a short guide.`,
    version: EXCEL_CAPABILITY_VERSION,
    tools: EXCEL_CORE_TOOL_NAMES,
    searchWords: [
      'excel xlsx xlsm xls csv spreadsheet spreadsheets workbook workbooks sheet sheets pivot pivottable formulas table',
      'hoja hojas cálculo calculo libro tabla dinámica fórmulas classeur tableur feuille',
      'tabelle tabellenkalkulation arbeitsmappe werkmap spreadsheet folha planilha',
    ],
  },
  'ostrel.excel-advanced': {
    displayName: 'Excel advanced',
    description:
      'The Excel tools together with charts, conditional formats, validation, print layout, sparklines, slicers, notes and images.',
    version: EXCEL_CAPABILITY_VERSION,
    tools: EXCEL_RUNTIME_TOOL_NAMES,
    searchWords: [
      'excel xlsx chart charts graph conditional formatting validation dropdown print layout page',
      'sparkline sparklines slicer slicers note notes comment image images vba macro',
      'gráfico gráficos formato condicional validación impresión segmentación graphique diagramm grafiek',
    ],
  },
  'ostrel.computer': {
    displayName: 'Computer use',
    description: `${COMPUTER_GUIDE.description} Loads the computer_* tools and a short guide.`,
    version: COMPUTER_CAPABILITY_VERSION,
    tools: COMPUTER_TOOL_NAMES,
    searchWords: [
      'computer use desktop app apps application window windows screen screenshot click type keyboard mouse menu button form native program software',
      'ordenador computadora escritorio aplicación aplicaciones ventana pantalla captura clic teclado ratón menú botón programa',
      'ordinateur bureau application fenêtre écran capture clic clavier souris menu bouton logiciel',
      'computer desktop anwendung programm fenster bildschirm klick tastatur maus menü schaltfläche',
      'computer bureaublad toepassing programma venster scherm klik toetsenbord muis menu knop',
      'computador ambiente de trabalho aplicação janela ecrã clique teclado rato menu botão programa',
    ],
  },
  'ostrel.templates': {
    displayName: 'Ostrel templates',
    description:
      'Design, create and edit reusable processes: workflow and task templates with statuses (board columns), steps, team handoffs and reviews. Loads the template tools and a step-by-step design guide.',
    version: TEMPLATE_CAPABILITY_VERSION,
    // The first name is only kept for past chats.
    tools: TEMPLATE_RUNTIME_TOOL_NAMES.slice(1),
    // Members rarely say "template".
    searchWords: [
      'ostrel templates template task tasks workflow workflows dependencies design create build edit improve',
      'process processes procedure pipeline pipelines board boards kanban stage stages status statuses step steps handoff approval checklist automate',
      'plantilla plantillas tarea tareas proceso procesos procedimiento flujo flujos flujo de trabajo tablero etapa etapas estado pasos aprobación automatizar',
      'modèle modèles modèles de tâches tâche tâches processus procédure flux de travail tableau étape étapes statut automatiser',
      'vorlage vorlagen aufgabe aufgaben prozess prozesse ablauf arbeitsablauf phase phasen schritte genehmigung automatisieren',
      'sjabloon sjablonen taak taken proces processen werkstroom bord fase fases stappen goedkeuring automatiseren',
      'modelo modelos tarefa tarefas processo processos fluxo fluxo de trabalho quadro etapa etapas passos aprovação automatizar',
    ],
  },
};
