/*
 * Supplies the Dutch wording of the guide articles, keyed by the same topics as the English
 * source. loadArticles imports it only when the locale nl is asked for and reads the articles
 * export straight from the module, with no step in between as French has. Texts stay raw Markdown
 * with catalogue keys in braces until withLabels fills them in, so neither a key nor its braces
 * should be translated. The export name matters, since the loader looks it up by that name.
 */
import type { Articles } from './index.ts';

/**
 * A key may hold letters, digits, underscores, dots and hyphens; a space inside the braces would
 * stop the match in withLabels and leave the braces visible. In {people.roles.manager}: the match
 * ends at the closing brace, so the colon stays outside the bold label. Sentences depend on the
 * number of the label: {library.kinds.task_template} is followed by the plural "beschrijven", so a
 * singular label would read wrongly. The blank line after each list ends it; without that line
 * Markdown would draw the next paragraph into the last item. The reader is addressed informally,
 * with je and jouw, throughout.
 */
export const articles: Articles = {
  start: {
    title: 'De weg vinden',
    text: `In Ostrel plan je werk met je collega’s en geef je delen ervan aan agents. De navigatie heeft drie groepen: wat van jou is, het huidige project en je organisatie.

- {shell.home} toont de afspraken van vandaag en wat af moet.
- {shell.pending} verzamelt wat op je wacht: vragen, goedkeuringen, beoordelingen en fouten. Het gele getal zegt hoeveel.
- {shell.settings} en {shell.signOut} staan in het menu onder je naam.

Als je het venster sluit, blijft Ostrel draaien en werken agents door. Valt de verbinding weg, dan zie je wat het laatst is opgeslagen.`,
  },
  chats: {
    title: 'Chatten met een agent',
    text: `Een chat is voor werk dat je wilt volgen terwijl het gebeurt.

1. Open {chats.title} en kies {chats.newChat}.
2. Zeg wat je nodig hebt en hoe een goed resultaat eruitziet.
3. Voeg bestanden toe, typ @ om een bestand uit de map van de chat te noemen, of / om een vaardigheid te kiezen.

Je kunt schrijven terwijl de agent werkt: je bericht komt in de wachtrij. {chats.composer.stop} beëindigt het antwoord. Chats blijven op deze computer en je collega’s zien ze niet. Alleen in de chat van een taak worden de antwoorden van de agent ook als reacties bij de taak bewaard.`,
  },
  tasks: {
    title: 'Taken voor mensen en agents',
    text: `Een taak is één stuk werk met een eigenaar. Anders dan bij een chat zien de betrokkenen hoe ver het werk is.

1. Open {tasks.title} en kies {tasks.newTask}.
2. Geef bij {tasks.doneBy} aan of jij of een agent het doet.
3. Geef een agent {tasks.instructions} zoals je die een nieuwe collega zou geven.

Een agent werkt op de computer van de eigenaar, zolang Ostrel daar draait. Heeft hij een vraag of moet zijn resultaat worden beoordeeld, dan verschijnt de taak onder {shell.pending}.`,
  },
  projects: {
    title: 'Projecten, rollen en geheugen',
    text: `Een project bevat de taken, workflows en bestanden die bij elkaar horen. Je privéproject is alleen van jou. In een gedeeld project heeft iedereen een rol, die je vindt onder {people.title}:

- {people.roles.manager}: wijzigt alles, ook de mensen en de instellingen.
- {people.roles.editor}: wijzigt alle taken en wijst ze toe.
- {people.roles.collaborator}: voegt taken toe en werkt aan de eigen taken.
- {people.roles.viewer}: kijkt mee en wijzigt niets.

Staat {projects.settings.memory} aan onder {projects.settings.title}, dan onthouden agents wat ze in het project leren. Uitzetten verwijdert wat ze hebben geleerd.`,
  },
  workflows: {
    title: 'Workflows, Kaart en Monitor',
    text: `Een workflow is een proces dat je herhaalt, zoals het toelaten van nieuwe leveranciers. Elke leverancier is een item dat de fasen doorloopt, en elke fase heeft eigen taken.

- {navigation.map} toont alle workflows van het project, met het aantal items per fase.
- {navigation.monitor} toont één workflow als bord. Open een kaart om de taken te zien, of kies {boards.moveTo} in het menu.
- {workflows.title} somt op wat er loopt en hoe ver het is.

De balk onderaan opent een chat over wat je ziet. Een item heeft ook een eigen chat: open het en kies {chats.area.item}.`,
  },
  automations: {
    title: 'Automatiseringen',
    text: `Een automatisering start vanzelf een sjabloon, bijvoorbeeld elke maandag om negen uur een rapport.

1. Open {projects.part.automations} en kies {automations.new}.
2. Vul {automations.template} en {automations.schedule} in.

Een automatisering draait op de computer van een lid, dus Ostrel moet daar open zijn. Stelt een collega er een in voor jouw computer, dan vraagt Ostrel eerst jouw goedkeuring en zie je wat de automatisering leest en mag wijzigen. Kon er een niet starten, dan staat die met de reden boven de lijst.`,
  },
  library: {
    title: 'Sjablonen en vaardigheden',
    text: `De {library.title} bewaart wat je opnieuw wilt gebruiken.

- {library.kinds.task_template} beschrijven één stuk werk.
- {library.kinds.workflow_template} beschrijven een proces van meerdere taken.
- {library.kinds.skill} leren agents hoe iets hier gaat, zoals het schrijven van een offerte.

Een sjabloon zegt wat er moet gebeuren; een vaardigheid zegt hoe. Kies {library.share} om iets van jou aan een collega aan te bieden. Wil je iets van een ander wijzigen, kies dan eerst {library.fork}.`,
  },
  connectors: {
    title: 'Connectoren, mail en agenda',
    text: `Via een connector werken agents met een ander systeem van je organisatie. Een beheerder bepaalt welke je mag gebruiken.

1. Open {shell.settings} en dan {connectors.title}.
2. Kies {connectors.connect} en log in.

Zijn je postvak en agenda verbonden, dan vind je ze onder {navigation.email} en {navigation.calendar}. Typ nooit een wachtwoord in een chat: als een connector er een nodig heeft, vraagt Ostrel het in een eigen venster.`,
  },
  safety: {
    title: 'Wat agents mogen',
    text: `Een agent heeft nooit meer rechten dan jij. Je organisatie bepaalt wat hij zelf mag, waarvoor hij toestemming moet vragen en wat hij nooit mag.

Als hij om toestemming vraagt, toont een kaart boven het berichtvak precies wat er zou gebeuren. Lees die voor je antwoordt: één keer toestaan geldt alleen voor die actie.

Blijvende toestemmingen trek je in bij {shell.settings}, onder {chats.settings.permissions}. Agents kunnen zich vergissen, dus controleer wat belangrijk is voor je het doorgeeft.`,
  },
};
